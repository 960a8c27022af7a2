import { activeSecondsOf, holdsVisit, ONE_DAY_MS, rowExtent, sumOf, withLiveTask } from '@workmosaic/shared';
import type { LiveRow } from '../bridge/channels/timeline.ts';
import type { TaskEventRow } from '../bridge/storeRows.ts';
import type { Span, SpanStore } from './spanStore.ts';
import type { TaskEventStore } from './taskEventStore.ts';

export type DayRow = Pick<
  TaskEventRow,
  'id' | 'occurred_at' | 'inference_window' | 'active_seconds' | 'duration_minutes' | 'local_date' | 'source'
>;

interface DayInputs {
  localDate: string;
  /** The rows of the day, and those of any day that can still change. */
  rows: readonly DayRow[];
  /** Their visits and all later ones by start, each with its task's session. */
  visits: readonly Span[];
  /** Up to here the rows are final: a visit before it that no row holds was too short for one. */
  watermarkMs: number | null;
}

/** The person's records at one moment. */
export interface RecordedNow {
  userId: string;
  taskEventStore: Pick<TaskEventStore, 'selectLocalDateRange' | 'selectTail' | 'getWatermark'>;
  spanStore: Pick<SpanStore, 'spansInWindow' | 'readAttributions'>;
  live: LiveRow | null;
  openVisit: Span | null;
  /** The day on which unsettled work counts that began at an instant: after a journey, it may be another than before. */
  dayOfWork(startMs: number): string | undefined;
}

/** Holds all visits of a day, wherever the person was, and however far into the night they worked. */
export function windowAround(localDate: string): { fromMs: number; toMs: number } {
  const noonMs = Date.parse(localDate) + ONE_DAY_MS / 2;
  return { fromMs: noonMs - 2 * ONE_DAY_MS, toMs: noonMs + 2 * ONE_DAY_MS };
}

/**
 * A day as it stands, for every place that tells of it: its rows, the live one in place of the stored row that it
 * continues, and its visits.
 */
export function dayAsItStands(recorded: RecordedNow, localDate: string) {
  const { userId, taskEventStore, live } = recorded;
  const ownRows = taskEventStore.selectLocalDateRange({ userId, fromDate: localDate, toDate: localDate });
  const tail = taskEventStore.selectTail({ userId });
  const error = ownRows.error ?? tail.error;
  if (error) throw new Error(error.message);
  const stored = new Map([...ownRows.data, ...tail.data].map((row) => [row.id, row]));
  const rows = withLiveTask<TaskEventRow | LiveRow>([...stored.values()], live);
  const watermarkMs = taskEventStore.getWatermark(userId);
  const visits = visitsBetween(recorded, windowAround(localDate)).map((visit) => {
    const day = visit.first_opened_at > (watermarkMs ?? 0) && recorded.dayOfWork(visit.first_opened_at);
    return day ? { ...visit, local_date: day } : visit;
  });
  return {
    rows: rows.filter((row) => row.local_date === localDate),
    ...visitsOfDay({ localDate, rows, visits, watermarkMs }),
  };
}

/** The visits in the ledger and the one that is going on, by start, each with its task's session. */
export function visitsBetween(
  { userId, spanStore, openVisit }: Pick<RecordedNow, 'userId' | 'spanStore' | 'openVisit'>,
  window: { fromMs: number; toMs: number },
): Span[] {
  const sessions = spanStore.readAttributions();
  const visits = spanStore
    .spansInWindow({ ...window, userId })
    .map((span) => ({ ...span, session_id: sessions.get(span.span_id) ?? null }));
  const isInside =
    openVisit && openVisit.last_active_at >= window.fromMs && openVisit.first_opened_at <= window.toMs;
  if (isInside && !visits.some(({ span_id }) => span_id === openVisit.span_id)) visits.push(openVisit);
  return visits.sort((a, b) => (a.first_opened_at ?? 0) - (b.first_opened_at ?? 0));
}

/**
 * A day's active time as its rows state it, with the visits that wait for a row. Work over midnight and on a journey
 * thus counts where the timeline, its export and the mail count it.
 */
export function visitsOfDay({ localDate, rows, visits, watermarkMs }: DayInputs) {
  const dayOfRow = rowDays(rows);
  const isWaiting = (visit: Span) =>
    visit.local_date === localDate && visit.first_opened_at > (watermarkMs ?? 0);

  const spans: Span[] = [];
  const waiting: Span[] = [];
  for (const visit of visits) {
    const rowDay = visit.session_id === null ? undefined : dayOfRow(visit);
    if (rowDay === undefined && isWaiting(visit)) waiting.push(visit);
    else if (rowDay !== localDate) continue;
    spans.push(visit);
  }
  const ownRows = rows.filter((row) => row.local_date === localDate);
  const activeSeconds = sumOf(ownRows, activeSecondsOf) + sumOf(waiting, (visit) => visit.active_seconds);
  return { activeSeconds, spans, waiting };
}

/**
 * Tells the day of the row that a visit is part of, if there is one. Visits are asked for by their start: the row of one
 * is then mostly that of the one before, or the next.
 */
export function rowDays(rows: readonly DayRow[]) {
  // Rows that the person added themselves overlap with others, and no visit belongs to them.
  const extents = rows
    .filter(({ source }) => source !== 'user')
    .map((row) => ({ ...rowExtent(row), localDate: row.local_date }))
    .filter(({ start }) => !Number.isNaN(start))
    .sort((a, b) => a.start - b.start);
  let index = 0;
  return (visit: Pick<Span, 'last_active_at'>): string | null | undefined => {
    while (index > 0 && extents[index].start >= visit.last_active_at) index--;
    while (index + 1 < extents.length && extents[index + 1].start < visit.last_active_at) index++;
    return index < extents.length && holdsVisit(extents[index], visit) ? extents[index].localDate : undefined;
  };
}
