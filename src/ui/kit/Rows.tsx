import type { ReactNode } from 'react';
import { cx } from './cx.ts';

/** A tab of the settings: its heading, then its cards. */
export function Panel(props: {
  title: string;
  description: string;
  action?: ReactNode;
  children: ReactNode;
}) {
  return (
    <div className="flex flex-col gap-4">
      <header className="mb-1">
        <div className="flex items-center gap-3">
          <h2 className="font-semibold text-20">{props.title}</h2>
          {props.action}
        </div>
        <p className="mt-1 text-soft">{props.description}</p>
      </header>
      {props.children}
    </div>
  );
}

/** A card of rows with a line between them, under a small heading where a panel has several kinds. */
export function RowCard({ heading, children }: { heading?: string; children: ReactNode }) {
  return (
    <section>
      {heading && <h3 className="mt-1 mb-2 font-medium text-12 text-soft">{heading}</h3>}
      <div className="divide-y divide-line rounded-card border border-line bg-card">{children}</div>
    </section>
  );
}

interface RowProps {
  label: ReactNode;
  description?: ReactNode;
  /** A picture before the label. */
  icon?: ReactNode;
  control?: ReactNode;
  /** Content under the label, over the whole width. */
  children?: ReactNode;
}

/** Label and description at the left, the control at the right, or below them in a narrow place. */
export function Row({ label, description, icon, control, children }: RowProps) {
  return (
    <div className="flex flex-col gap-3 px-4 py-3">
      <div className="flex min-h-8 flex-wrap items-center gap-x-3 gap-y-2">
        {icon}
        <div className="min-w-0 flex-[1_1_8rem] pr-3 [overflow-wrap:anywhere]">
          <div className="font-medium">{label}</div>
          {description && <div className="mt-0.5 text-12 text-soft">{description}</div>}
        </div>
        {control && <div className="ml-auto flex shrink-0 items-center gap-2">{control}</div>}
      </div>
      {children}
    </div>
  );
}

const tones = { good: 'text-good', warn: 'text-warn', bad: 'text-bad', calm: 'text-soft' };

export type Tone = keyof typeof tones;

/** A state in a word, with a dot of its colour. */
export function StatusPill({ tone, children }: { tone: Tone; children: ReactNode }) {
  return (
    <span
      className={cx(
        'inline-flex shrink-0 items-center gap-1.5 whitespace-nowrap rounded-full border border-line px-2 py-0.5 font-medium text-12',
        tones[tone],
      )}
    >
      <span aria-hidden className="size-1.5 rounded-full bg-current" />
      {children}
    </span>
  );
}

/** The outcome of an action, in a box; a failure is read aloud at once. */
export function Note({ tone, children }: { tone: Tone; children: ReactNode }) {
  return (
    <p
      role={tone === 'bad' ? 'alert' : 'status'}
      className={cx('rounded-control border border-current/30 bg-current/5 px-3 py-2', tones[tone])}
    >
      {children}
    </p>
  );
}
