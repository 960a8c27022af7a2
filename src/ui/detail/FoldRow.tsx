import { ChevronRight } from 'lucide-react';
import { cx } from '../kit/index.ts';

/** Stands for small things in a list, and shows them when pressed. */
export function FoldRow(props: { label: string; figures: string; open: boolean; onToggle: () => void }) {
  return (
    <button
      type="button"
      aria-expanded={props.open}
      onClick={props.onToggle}
      className="flex h-8 w-full items-center gap-2 rounded-control px-2 text-left text-soft hover:bg-hover hover:text-text"
    >
      <ChevronRight
        aria-hidden
        className={cx('size-4 transition-transform duration-150', props.open && 'rotate-90')}
      />
      {props.label}
      <span className="tabular ml-auto text-12">{props.figures}</span>
    </button>
  );
}
