import { X } from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import { IconButton, TOAST_FLOOR, useIsDialogOpen } from '../kit/index.ts';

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
  const { style } = document.documentElement;
  const observer = new ResizeObserver(() =>
    style.setProperty(TOAST_FLOOR, `${toast.offsetHeight + AROUND_PX}px`),
  );
  observer.observe(toast);
  return () => {
    observer.disconnect();
    style.removeProperty(TOAST_FLOOR);
  };
}

interface NudgeToastProps {
  icon: ReactNode;
  title: string;
  body: string;
  /** What the person can do about it. */
  children?: ReactNode;
  onDismiss(): void;
}

/** Stays until it is answered. */
export function NudgeToast({ icon, title, body, children, onDismiss }: NudgeToastProps) {
  return (
    <aside
      ref={liftOtherToasts}
      aria-label={title}
      className="no-drag fixed right-6 bottom-18 z-30 flex w-100 animate-appear items-start gap-3 rounded-card border border-line bg-float p-4 shadow-float"
    >
      <span aria-hidden className="grid size-6 shrink-0 place-items-center text-accent [&>svg]:size-5">
        {icon}
      </span>
      <div className="min-w-0 flex-1">
        <div role="status">
          <p className="font-medium">{title}</p>
          <p className="mt-0.5 text-soft">{body}</p>
        </div>
        {children && <div className="mt-3 flex h-7 items-center">{children}</div>}
      </div>
      <IconButton size="small" className="-mt-1 -mr-2" label="Dismiss" icon={<X />} onClick={onDismiss} />
    </aside>
  );
}
