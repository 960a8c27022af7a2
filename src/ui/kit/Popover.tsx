import { Popover as Primitive } from 'radix-ui';
import { type ReactNode, useState } from 'react';
import { cx } from './cx.ts';
import { useFollowing } from './useFollowing.ts';

interface PopoverProps {
  trigger: ReactNode;
  label: string;
  align?: 'start' | 'center' | 'end';
  open?: boolean;
  onOpenChange?: (open: boolean) => void;
  className?: string;
  children: ReactNode;
}

/** Begins at what is chosen already, and not at the first button with its tooltip. */
function focusChosen(event: Event) {
  const chosen = (event.currentTarget as HTMLElement).querySelector<HTMLElement>('[aria-pressed="true"]');
  if (!chosen) return;
  event.preventDefault();
  chosen.focus({ preventScroll: true });
}

export function Popover({
  trigger,
  label,
  align = 'start',
  open,
  onOpenChange,
  className,
  children,
}: PopoverProps) {
  const [isOpen, setOpen] = useState(false);
  const isDrawn = useFollowing(open ?? isOpen);
  return (
    <Primitive.Root open={isDrawn} onOpenChange={onOpenChange ?? setOpen}>
      <Primitive.Trigger asChild>{trigger}</Primitive.Trigger>
      <Primitive.Portal>
        <Primitive.Content
          aria-label={label}
          align={align}
          sideOffset={6}
          collisionPadding={12}
          onOpenAutoFocus={focusChosen}
          className={cx(
            'no-drag z-50 animate-appear rounded-card border border-line bg-float p-4 shadow-float outline-none',
            className,
          )}
        >
          {children}
        </Primitive.Content>
      </Primitive.Portal>
    </Primitive.Root>
  );
}
