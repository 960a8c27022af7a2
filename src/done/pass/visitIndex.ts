/** Finds the visit during which a line was typed or a click was made, and the thread of each visit. */
import { groupBy, highestBy, holdsVisit, rowExtent, shiftDateKey } from '@workmosaic/shared';
import type { TaskEventRow } from '../../bridge/storeRows.ts';
import { type DeltaRow, type EventTime, eventTime, groupSpans } from '../../taskInference/index.ts';
import type { DoneSpan } from './items.ts';

/** A click may change the page's address before it is recorded: the tab's last visit then counts if this recent. */
const TAB_SLACK_MS = 60_000;

export class VisitIndex {
  readonly #spans;
  readonly #byTab;

  constructor(spans: readonly DoneSpan[]) {
    this.#spans = groupSpans(spans);
    this.#byTab = groupBy(spans, ({ tab_id }) => String(tab_id));
  }

  /** When the row happened, and in which visit. */
  locate(row: DeltaRow): EventTime<DoneSpan> {
    const located = eventTime(row, this.#spans.spansByApp, this.#spans.spansBySurface);
    if (located.span || row.read !== 'web' || typeof row.tab_id !== 'number') return located;
    const span = latestOpened(this.#byTab.get(String(row.tab_id)), row.ts);
    return { t: row.ts, span: span && row.ts - span.last_active_at <= TAB_SLACK_MS ? span : null };
  }

  latestOfSurface(surface: string | null, ts: number): DoneSpan | null {
    return latestOpened(this.#spans.spansBySurface.get(surface), ts);
  }

  latestOfApp(app: string | null, ts: number): DoneSpan | null {
    return latestOpened(this.#spans.spansByApp.get(app), ts);
  }
}

function latestOpened(spans: readonly DoneSpan[] | undefined, ts: number): DoneSpan | null {
  const opened = (spans ?? []).filter(({ first_opened_at }) => first_opened_at <= ts);
  return highestBy(opened, (span) => span.last_active_at) ?? null;
}

/** A line typed at 00:10 in a window that was open since 23:50 counts on the day on which the window opened. */
export function dateRowsBySpan(rows: readonly DeltaRow[], spans: readonly DoneSpan[]): DeltaRow[] {
  const { spansByApp, spansBySurface } = groupSpans(spans);
  return rows.map((row) => {
    const { span } = eventTime(row, spansByApp, spansBySurface);
    return span && span.local_date !== row.local_date ? { ...row, local_date: span.local_date } : row;
  });
}

/** The thread of each visit, by the span's id. Where a power failure lost it, the timeline's rows tell. */
export function threadsOf(
  spans: readonly DoneSpan[],
  attributions: ReadonlyMap<string, string>,
  rows: readonly TaskEventRow[],
): Map<string, string> {
  const sessionOfRow = (span: DoneSpan) => rows.find((row) => holdsVisit(rowExtent(row), span))?.session_id;
  const threads = new Map<string, string>();
  for (const span of spans) {
    const thread = attributions.get(span.span_id) ?? sessionOfRow(span);
    if (thread) threads.set(span.span_id, thread);
  }
  return threads;
}

export function daysAround(day: string): string[] {
  return [shiftDateKey(day, -1), day, shiftDateKey(day, 1)];
}
