import type { ReactNode } from 'react';
import { Card } from '../../../../ui/kit/index.ts';

/** One group of the page, under its own heading. */
export function Section(props: { title: string; note?: string; children: ReactNode }) {
  return (
    <Card>
      <section aria-label={props.title} className="flex flex-col gap-3">
        <div className="flex items-baseline justify-between gap-3">
          <h2 className="font-semibold text-15">{props.title}</h2>
          {props.note && <span className="text-12 text-faint">{props.note}</span>}
        </div>
        {props.children}
      </section>
    </Card>
  );
}
