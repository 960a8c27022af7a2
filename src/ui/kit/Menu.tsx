import { Check } from 'lucide-react';
import { DropdownMenu as Primitive } from 'radix-ui';
import { type ReactNode, useRef, useState } from 'react';
import { cx } from './cx.ts';
import { useFollowing } from './useFollowing.ts';

export interface MenuEntry {
  label: string;
  icon?: ReactNode;
  danger?: boolean;
  /** Marks the entry that holds now, in a menu that chooses one of several. */
  checked?: boolean;
  disabled?: boolean;
  onSelect: () => void;
}

interface MenuProps {
  /** The button that opens the menu. */
  trigger: ReactNode;
  entries: readonly MenuEntry[];
  align?: 'start' | 'center' | 'end';
  onOpen?: () => void;
  /** An entry acts once the focus is back on the button, so that a dialog that it opens returns there too. */
  closesFirst?: boolean;
}

export function Menu({ trigger, entries, align = 'end', onOpen, closesFirst }: MenuProps) {
  const [isOpen, setOpen] = useState(false);
  const isDrawn = useFollowing(isOpen);
  const waiting = useRef<() => void>(undefined);
  const choose = (act: () => void) => {
    if (closesFirst) waiting.current = act;
    else act();
  };
  const onClosed = () => {
    if (waiting.current) queueMicrotask(waiting.current);
    waiting.current = undefined;
  };
  return (
    // The package's modal menu styles every element of the page anew.
    <Primitive.Root
      modal={false}
      open={isDrawn}
      onOpenChange={(open) => {
        setOpen(open);
        if (open) onOpen?.();
      }}
    >
      <Primitive.Trigger asChild>{trigger}</Primitive.Trigger>
      <Primitive.Portal>
        {/* Takes the press beside the menu, which only closes it. */}
        <div className="no-drag fixed inset-0 z-50">
          <Primitive.Content
            align={align}
            sideOffset={6}
            collisionPadding={8}
            onCloseAutoFocus={onClosed}
            className="min-w-40 animate-appear rounded-card border border-line bg-float p-1 shadow-float"
          >
            {entries.map(({ label, icon, danger, checked, disabled, onSelect }) => (
              <Primitive.Item
                key={label}
                disabled={disabled}
                onSelect={() => choose(onSelect)}
                className={cx(
                  'flex h-8 items-center gap-2 rounded-control px-2 outline-none data-disabled:opacity-50 data-highlighted:bg-hover [&_svg]:size-4',
                  danger ? 'text-bad' : 'text-text',
                )}
              >
                {icon}
                {label}
                {checked && <Check aria-label="chosen" className="ml-auto text-accent" />}
              </Primitive.Item>
            ))}
          </Primitive.Content>
        </div>
      </Primitive.Portal>
    </Primitive.Root>
  );
}
