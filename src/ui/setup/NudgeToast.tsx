import { Info, X } from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import { cx, IconButton, liftToasts, useIsDialogOpen } from '../kit/index.ts';

const ARMING_MS = 3000;
/** The support button below it, and a gap above. */
const AROUND_PX = 56;

/** A window that has just opened asks for nothing, nor does one with an open dialog. */
export function useMayAsk(): boolean {
  const [isArmed, setArmed] = useState(false);
  const isDialogOpen = useIsDialogOpen();
  useEffect(() => {
    const timer = setTimeout(() => setArmed(true), ARMING_MS);
    return () => clearTimeout(timer);
  }, []);
  return isArmed && !isDialogOpen;
}

/** The short notices of the same corner stack above it. */
function liftOtherToasts(toast: HTMLElement): () => void {
  const observer = new ResizeObserver(() => liftToasts(toast.offsetHeight + AROUND_PX));
  observer.observe(toast);
  return () => {
    observer.disconnect();
    liftToasts(0);
  };
}

interface NudgeToastProps {
  icon: ReactNode;
  title: string;
  body: string;
  /** The remedies. */
  children?: ReactNode;
  onDismiss(): void;
}

/**
 * Stays until it is answered. In a narrow or zoomed window it shows only its title and what to do, so that it doesn't
 * cover half the page, and tells the rest when asked.
 */
export function NudgeToast({ icon, title, body, children, onDismiss }: NudgeToastProps) {
  const [isWhole, setWhole] = useState(false);
  const whenShort = (classes: string) => !isWhole && classes;
  return (
    <aside
      ref={liftOtherToasts}
      aria-label={title}
      className={cx(
        'no-drag fixed right-6 bottom-18 z-30 flex w-100 animate-appear items-start gap-3 rounded-card border border-line bg-float p-4 shadow-float',
        whenShort('max-md:w-auto max-md:max-w-88 max-md:items-center max-md:gap-1 max-md:py-2'),
      )}
    >
      <span
        aria-hidden
        className={cx(
          'grid size-6 shrink-0 place-items-center text-accent [&>svg]:size-5',
          whenShort('max-md:hidden'),
        )}
      >
        {icon}
      </span>
      <div className={cx('min-w-0 flex-1', whenShort('max-md:flex max-md:items-center max-md:gap-3'))}>
        <div role="status">
          <p className="font-medium">{title}</p>
          <p className={cx('mt-0.5 text-soft', whenShort('max-md:sr-only'))}>{body}</p>
        </div>
        {children && (
          <div className={cx('mt-3 flex h-7 items-center', whenShort('max-md:mt-0'))}>{children}</div>
        )}
      </div>
      <IconButton
        size="small"
        className={cx('-mt-1 -mr-3 md:hidden', whenShort('max-md:mt-0 max-md:mr-0'))}
        label="Tell me more"
        icon={<Info />}
        aria-expanded={isWhole}
        onClick={() => setWhole(!isWhole)}
      />
      <IconButton
        size="small"
        className={cx('-mt-1 -mr-2', whenShort('max-md:mt-0'))}
        label="Dismiss"
        icon={<X />}
        onClick={onDismiss}
      />
    </aside>
  );
}
