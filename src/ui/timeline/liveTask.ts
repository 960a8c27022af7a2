import { rowEndMs } from '@workmosaic/shared';
import type { TaskRow } from './taskRow.ts';

/** The rows with the live one in place of the stored row that it continues. */
export function withLiveTask(rows: readonly TaskRow[], live: TaskRow | null | undefined): readonly TaskRow[] {
  return live ? [...rows.filter((row) => row.id !== live.id), live] : rows;
}

/** The whole minute, since the epoch, at which a row's credited time ends. */
export function taskEntryEndMinute(row: TaskRow): number {
  return Math.floor(Date.parse(row.occurred_at) / 60_000 + (row.duration_minutes ?? 0));
}

/** Whether a live row still says the same, so that what was drawn from it can stay. */
export function sameTaskEntry(a: TaskRow | null | undefined, b: TaskRow | null | undefined): boolean {
  if (a === b) return true;
  return !!a && !!b && a.id === b.id && taskEntryEndMinute(a) === taskEntryEndMinute(b);
}

/** The wall-clock window of a live row, unless its start can't be read. */
export function liveWindow(live: TaskRow): { startMs: number; endMs: number } | undefined {
  const startMs = Date.parse(live.occurred_at);
  return Number.isNaN(startMs) ? undefined : { startMs, endMs: rowEndMs(live) ?? startMs };
}
