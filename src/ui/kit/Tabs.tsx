import { type KeyboardEvent, type ReactNode, useRef } from 'react';

/** Chooses one of a few views of a page; the arrow keys go from one to the next. */
export function Tabs<T extends string>(props: {
  label: string;
  value: T;
  options: readonly { value: T; label: string; icon?: ReactNode }[];
  onChange: (value: T) => void;
}) {
  const list = useRef<HTMLDivElement>(null);

  const onKeyDown = (event: KeyboardEvent) => {
    const step = { ArrowRight: 1, ArrowLeft: -1 }[event.key];
    if (step === undefined) return;
    event.preventDefault();
    const current = props.options.findIndex(({ value }) => value === props.value);
    const next = (current + step + props.options.length) % props.options.length;
    (list.current?.children[next] as HTMLElement | undefined)?.focus();
    props.onChange(props.options[next].value);
  };

  return (
    <div
      ref={list}
      role="tablist"
      aria-label={props.label}
      onKeyDown={onKeyDown}
      className="inline-flex h-8 items-center gap-0.5 rounded-control border border-line bg-side p-0.5"
    >
      {props.options.map(({ value, label, icon }) => (
        <button
          key={value}
          type="button"
          role="tab"
          aria-selected={value === props.value}
          tabIndex={value === props.value ? 0 : -1}
          onClick={() => props.onChange(value)}
          className="inline-flex h-7 items-center gap-1.5 rounded-[5px] px-3 font-medium text-12 text-soft transition-colors duration-150 hover:text-text aria-selected:bg-float aria-selected:text-text aria-selected:ring-1 aria-selected:ring-line [&_svg]:size-3.5"
        >
          {icon}
          {label}
        </button>
      ))}
    </div>
  );
}
