import { X } from 'lucide-react';
import { Dialog as Primitive } from 'radix-ui';
import { type ReactNode, useRef } from 'react';
import { createPortal } from 'react-dom';
import { cx } from './cx.ts';
import { IconButton } from './IconButton.tsx';
import { useCountedAsDialog } from './openDialogs.ts';
import { useFollowing } from './useFollowing.ts';

const widths = {
  narrow: 'max-w-105',
  card: 'max-w-110',
  normal: 'max-w-130',
  reading: 'max-w-150',
  roomy: 'max-w-160',
  wide: 'max-w-230',
};

interface DialogProps {
  open: boolean;
  onClose: () => void;
  title: string;
  /** Stands before the title. */
  icon?: ReactNode;
  /** The dialog's name for assistive technology, where that isn't its title. */
  label?: string;
  closeLabel?: string;
  /** A sentence under the title; without one the dialog describes itself by its content. */
  description?: ReactNode;
  width?: keyof typeof widths;
  /** Keeps the title for assistive technology only, where the content brings its own heading. */
  hideTitle?: boolean;
  /** The content brings its own heading, margins and scrolling, and no field of it takes the focus. */
  bare?: boolean;
  /** Only its close button closes it: for what a person must not lose by a stray click. */
  insistent?: boolean;
  /** While its request runs, a stray click beside it doesn't close it. Its buttons and Escape always do. */
  busy?: boolean;
  /** Takes the Escape key for itself, where something inside is open that closes first. */
  onEscape?: () => void;
  /** Covers other dialogs and the toasts too. */
  topmost?: boolean;
  children: ReactNode;
  footer?: ReactNode;
}

/**
 * Puts the focus into a dialog that opens: on what is marked `data-takes-focus`, else on the first field of a form,
 * else on the dialog itself.
 */
function focusFieldOrDialog(event: Event, isForm: boolean): void {
  const dialog = event.target as HTMLElement;
  event.preventDefault();
  const wanted = dialog.querySelector<HTMLElement>('[data-takes-focus]');
  const field = isForm ? dialog.querySelector<HTMLElement>('input, textarea') : null;
  (wanted ?? field ?? dialog).focus();
}

/** The package gives the focus back only to a trigger of its own, and these dialogs are opened from anywhere. */
function useFocusReturn(isForm: boolean) {
  const opener = useRef<Element | null>(null);
  return {
    onOpenAutoFocus(event: Event) {
      opener.current = document.activeElement;
      focusFieldOrDialog(event, isForm);
    },
    onCloseAutoFocus() {
      // Another dialog may have taken this one's place.
      const isLost = document.activeElement === document.body;
      if (isLost && opener.current instanceof HTMLElement) opener.current.focus({ preventScroll: true });
    },
  };
}

/**
 * Escape and a click outside close it; the focus returns to what opened it. A field that is marked
 * `data-takes-escape` keeps that key for itself.
 */
export function Dialog(props: DialogProps) {
  const {
    open,
    onClose,
    title,
    description,
    width = 'normal',
    bare = false,
    hideTitle = bare,
    closeLabel = 'Close',
    insistent = false,
    children,
    footer,
  } = props;
  const stay = insistent || props.busy ? (event: Event) => event.preventDefault() : undefined;
  const focusReturn = useFocusReturn(!bare);
  useCountedAsDialog(open);
  const isDrawn = useFollowing(open);
  // The dialog hears the key before anything in it does.
  const onEscapeKey = (event: Event) => {
    const isForField = event.target instanceof Element && event.target.matches('[data-takes-escape]');
    if (isForField || insistent || props.onEscape) event.preventDefault();
    if (!isForField) props.onEscape?.();
  };
  if (!open) return null;
  return (
    <Primitive.Root open={isDrawn} onOpenChange={(next) => next || onClose()}>
      {createPortal(
        // The package's own overlay keeps `body` from scrolling, which it never does, and styles every element anew.
        <div
          className={cx(
            'no-drag pointer-events-auto fixed inset-0 grid animate-appear grid-cols-[minmax(0,1fr)] place-items-center overflow-y-auto bg-(--veil) p-6',
            props.topmost ? 'z-[1000000000]' : 'z-40',
          )}
        >
          <Primitive.Content
            {...(description ? {} : { 'aria-describedby': undefined })}
            aria-label={props.label}
            {...(props.label ? { 'aria-labelledby': undefined } : {})}
            onEscapeKeyDown={onEscapeKey}
            onPointerDownOutside={stay}
            onInteractOutside={stay}
            {...focusReturn}
            tabIndex={-1}
            className={cx(
              'relative flex max-h-[calc(100vh-48px)] w-full flex-col rounded-dialog border border-line bg-float shadow-float outline-none',
              widths[width],
            )}
          >
            <header className={cx('pr-14 pl-6', hideTitle ? 'sr-only' : 'pt-5 pb-3')}>
              <Primitive.Title className="font-semibold text-15 [overflow-wrap:anywhere] [&_svg]:mr-2 [&_svg]:inline [&_svg]:size-4">
                {props.icon}
                {title}
              </Primitive.Title>
              {description && (
                <Primitive.Description className="mt-1 text-soft">{description}</Primitive.Description>
              )}
            </header>
            {bare ? (
              children
            ) : (
              <div className={cx('min-h-0 flex-1 overflow-y-auto px-6 pb-6', hideTitle ? 'pt-5' : 'pt-1')}>
                {children}
              </div>
            )}
            {footer && (
              <footer className="flex justify-end gap-2 border-line border-t px-6 py-4">{footer}</footer>
            )}
            <Primitive.Close asChild>
              <IconButton label={closeLabel} icon={<X />} className="absolute top-4 right-4" />
            </Primitive.Close>
          </Primitive.Content>
        </div>,
        document.body,
      )}
    </Primitive.Root>
  );
}
