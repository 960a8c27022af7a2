import type { ReactNode } from 'react';
import { cx } from '../kit/index.ts';

/** One side of the demo's switch between websites and applications. */
export function SitesAppsTab(props: {
  active: boolean;
  onClick: () => void;
  icon: ReactNode;
  label: string;
}) {
  return (
    <button
      type="button"
      aria-pressed={props.active}
      onClick={props.onClick}
      className={cx(
        'inline-flex h-7 items-center gap-1.5 rounded-control px-2 font-medium text-12 transition-colors duration-150 [&_svg]:size-4',
        props.active ? 'bg-hover text-text' : 'text-faint hover:text-text',
      )}
    >
      {props.icon}
      {props.label}
    </button>
  );
}

interface FilterSectionProps {
  title: string;
  /** The style class of the heading and the items. */
  mono: string;
  /** Another section precedes this one. */
  spaced: boolean;
  items: readonly string[];
}

/** What the demo's filter will look for. */
export function FilterSection({ title, mono, spaced, items }: FilterSectionProps) {
  return (
    <section className={cx(spaced && 'mt-4')}>
      <h3 className={cx(mono, 'text-11 text-faint uppercase tracking-wide')}>{title}</h3>
      <ul className={cx(mono, 'mt-1.5 flex flex-col gap-1')}>
        {items.map((item) => (
          <li key={item} className="break-words">
            {item}
          </li>
        ))}
      </ul>
    </section>
  );
}
