import { ChevronDown } from 'lucide-react';
import { cx } from './cx.ts';

interface SelectProps<T extends string> {
  label: string;
  value: T;
  options: readonly { value: T; label: string }[];
  disabled?: boolean;
  className?: string;
  onChange: (value: T) => void;
}

/** One of a list, in the system's own drop-down. */
export function Select<T extends string>(props: SelectProps<T>) {
  return (
    <span className={cx('relative inline-flex', props.disabled && 'opacity-50', props.className)}>
      <select
        aria-label={props.label}
        value={props.value}
        disabled={props.disabled}
        onChange={(event) => props.onChange(event.target.value as T)}
        className="tabular h-8 w-full appearance-none rounded-control border border-line bg-card pr-8 pl-3 font-medium text-text transition-colors duration-150 enabled:hover:border-faint"
      >
        {props.options.map(({ value, label }) => (
          <option key={value} value={value}>
            {label}
          </option>
        ))}
      </select>
      <ChevronDown aria-hidden className="pointer-events-none absolute top-2 right-2 size-4 text-soft" />
    </span>
  );
}
