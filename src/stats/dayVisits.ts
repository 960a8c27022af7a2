import { activeSecondsOf, holdsVisit, rowExtent, sumOf } from '@workmosaic/shared';
import type { TaskEventRow } from '../bridge/storeRows.ts';
import type { Span } from './spanStore.ts';

export type DayRow = Pick<
  TaskEventRow,
  'id' | 'occurred_at' | 'inference_window' | 'active_seconds' | 'duration_minutes' | 'local_date'
>;

interface DayInputs {
  localDate: string;
  /** The rows of the day, and those of any day that can still change. */
  rows: readonly DayRow[];
  /** Their visits and all later ones, each with its task's session. */
  visits: readonly Span[];
  /** Up to here the rows are final: a visit before it that no row holds was too short for one. */
  watermarkMs: number | null;
}

/**
 * A day's active time as its rows state it, with the visits that wait for a row. Work over midnight and on a journey
 * thus counts where the timeline, its export and the mail count it.
 */
export function visitsOfDay({ localDate, rows, visits, watermarkMs }: DayInputs) {
  const extents = rows.map((row) => ({ ...rowExtent(row), localDate: row.local_date }));
  const dayOfRow = (visit: Span) => extents.find((extent) => holdsVisit(extent, visit))?.localDate;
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
