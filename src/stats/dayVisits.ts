import { activeSecondsOf, holdsVisit, rowExtent, sumOf } from '@workmosaic/shared';
import type { TaskEventRow } from '../bridge/storeRows.ts';
import type { Span } from './spanStore.ts';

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

/**
 * A day's active time as its rows state it, with the visits that wait for a row. Work over midnight and on a journey
 * thus counts where the timeline, its export and the mail count it.
 */
export function visitsOfDay({ localDate, rows, visits, watermarkMs }: DayInputs) {
  // What the person added themselves lies over other rows, and no visit belongs to it.
  const extents = rows
    .filter(({ source }) => source !== 'user')
    .map((row) => ({ ...rowExtent(row), localDate: row.local_date }))
    .filter(({ start }) => !Number.isNaN(start))
    .sort((a, b) => a.start - b.start);
  let index = 0;
  // Visits come by their start, so the row of one is mostly that of the one before, or the next.
  const dayOfRow = (visit: Span) => {
    while (index > 0 && extents[index].start >= visit.last_active_at) index--;
    while (index + 1 < extents.length && extents[index + 1].start < visit.last_active_at) index++;
    return index < extents.length && holdsVisit(extents[index], visit) ? extents[index].localDate : undefined;
  };
  const isWaiting = (visit: Span) =>
    visit.local_date === localDate && visit.first_opened_at > (watermarkMs ?? 0);

  const spans: Span[] = [];
  let waitingSeconds = 0;
  for (const visit of visits) {
    const rowDay = visit.session_id === null ? undefined : dayOfRow(visit);
    if (rowDay === undefined && isWaiting(visit)) waitingSeconds += visit.active_seconds;
    else if (rowDay !== localDate) continue;
    spans.push(visit);
  }
  const ownRows = rows.filter((row) => row.local_date === localDate);
  return { activeSeconds: sumOf(ownRows, activeSecondsOf) + waitingSeconds, spans };
}
