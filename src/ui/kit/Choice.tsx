import { Switch as SwitchPrimitive, ToggleGroup } from 'radix-ui';
import type { ReactNode } from 'react';

/** A few views of one thing, of which one always shows. */
export function Segments<T extends string>(props: {
  label: string;
  value: T;
  options: readonly { value: T; label: ReactNode }[];
  onChange: (value: T) => void;
}) {
  return (
    <ToggleGroup.Root
      type="single"
      aria-label={props.label}
      value={props.value}
      onValueChange={(value) => value && props.onChange(value as T)}
      className="inline-flex h-8 items-center gap-0.5 rounded-control border border-line bg-side p-0.5"
    >
      {props.options.map(({ value, label }) => (
        <ToggleGroup.Item
          key={value}
          value={value}
          className="inline-flex h-7 items-center rounded-[5px] px-2.5 font-medium text-12 text-soft transition-colors duration-150 hover:text-text data-[state=on]:bg-float data-[state=on]:text-text data-[state=on]:ring-1 data-[state=on]:ring-line"
        >
          {label}
        </ToggleGroup.Item>
      ))}
    </ToggleGroup.Root>
  );
}

export function Switch(props: {
  label: string;
  checked: boolean;
  disabled?: boolean;
  /** Gets the focus when the dialog around it opens. */
  takesFocus?: boolean;
  onChange: (checked: boolean) => void;
}) {
  return (
    <SwitchPrimitive.Root
      aria-label={props.label}
      checked={props.checked}
      disabled={props.disabled}
      data-takes-focus={props.takesFocus || undefined}
      onCheckedChange={props.onChange}
      className="inline-flex h-7 w-10 items-center disabled:opacity-50"
    >
      <span
        aria-hidden
        data-on={props.checked || undefined}
        className="flex h-5 w-9 items-center rounded-full bg-faint px-0.5 transition-colors duration-150 data-on:bg-accent-fill"
      >
        <SwitchPrimitive.Thumb className="size-4 rounded-full bg-[#fff] transition-transform duration-150 ease-calm data-[state=checked]:translate-x-4" />
      </span>
    </SwitchPrimitive.Root>
  );
}
