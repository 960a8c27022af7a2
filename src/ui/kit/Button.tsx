import { LoaderCircle } from 'lucide-react';
import type { ButtonHTMLAttributes, ReactNode, Ref } from 'react';
import { cx } from './cx.ts';

const looks = {
  /** The one thing to do in a view. */
  primary: 'bg-accent-fill text-on-accent hover:bg-accent-fill-over font-semibold',
  normal: 'border border-line bg-card text-text hover:bg-hover',
  quiet: 'text-soft hover:bg-hover hover:text-text',
  danger: 'border border-line text-bad hover:bg-hover',
};

/** Stays readable: it often says what is still missing. */
const offPrimary = 'disabled:bg-hover disabled:text-soft';

const sizes = { small: 'h-7 px-2 text-12', normal: 'h-8 px-3', large: 'h-10 px-4' };

export interface ButtonProps extends ButtonHTMLAttributes<HTMLButtonElement> {
  look?: keyof typeof looks;
  size?: keyof typeof sizes;
  icon?: ReactNode;
  /** Shows that the button works, and keeps it from being pressed again. */
  busy?: boolean;
  ref?: Ref<HTMLButtonElement>;
}

export function Button({
  look = 'normal',
  size = 'normal',
  icon,
  busy = false,
  disabled,
  className,
  children,
  ...rest
}: ButtonProps) {
  return (
    <button
      type="button"
      {...rest}
      disabled={disabled || busy}
      aria-busy={busy || undefined}
      className={cx(
        'inline-flex shrink-0 items-center justify-center gap-1.5 whitespace-nowrap rounded-control font-medium transition-[background-color,color,opacity] duration-150 ease-calm [&_svg]:size-4 [&_svg]:shrink-0',
        looks[look],
        sizes[size],
        disabled && !busy && `pointer-events-none ${look === 'primary' ? offPrimary : 'opacity-50'}`,
        className,
      )}
    >
      {busy ? <LoaderCircle aria-hidden className="animate-turn" /> : icon}
      {children}
    </button>
  );
}
