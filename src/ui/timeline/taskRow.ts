import { dayKeyInZone } from '@workmosaic/shared';
import type { TaskEventRow } from '../../bridge/storeRows.ts';

export type { ActivityItem } from '../../bridge/storeRows.ts';

/** A stored piece of one task, or the open one of today that is not written yet. */
export interface TaskRow extends Omit<TaskEventRow, 'source'> {
  /** "inferred", or "user" for a row that the person added; absent on rows of somebody else. */
  source?: string;
  is_live?: boolean;
  /** Of a live row of several tasks: the current one. */
  current_task?: string;
}

const QUARTER_HOUR_MS = 900_000;

/** The day of an instant. Days begin and clocks change on quarter hours, so each quarter hour is read once. */
function dayReader(timezone: string): (instantMs: number) => string {
  const days = new Map<number, string>();
  return (instantMs) => {
    const quarter = Math.floor(instantMs / QUARTER_HOUR_MS);
    let day = days.get(quarter);
    if (day === undefined) {
      day = dayKeyInZone(instantMs, timezone);
      days.set(quarter, day);
    }
    return day;
  };
}

/** Rows by local day, in the order in which the days are met. */
export function groupByLocalDate(rows: readonly TaskRow[], timezone: string): Map<string, TaskRow[]> {
  const days = new Map<string, TaskRow[]>();
  const dayOf = dayReader(timezone);
  for (const row of rows) {
    const startMs = Date.parse(row.occurred_at);
    if (Number.isNaN(startMs)) continue;
    const date = row.local_date || dayOf(startMs);
    const day = days.get(date);
    if (day) day.push(row);
    else days.set(date, [row]);
  }
  return days;
}

/** Several parts of a page ask for the same days of tens of thousands of rows. */
const knownDays = new WeakMap<readonly TaskRow[], Map<string, TaskRow[]>>();

/** The rows of some days, with those that don't say their day. */
export function rowsOfDays(rows: readonly TaskRow[], dayKeys: readonly string[]): readonly TaskRow[] {
  const known = knownDays.get(rows) ?? new Map<string, TaskRow[]>();
  knownDays.set(rows, known);
  const key = dayKeys.join();
  const wanted = new Set(dayKeys);
  const found = known.get(key) ?? rows.filter((row) => !row.local_date || wanted.has(row.local_date));
  known.set(key, found);
  return found;
}

/** How many rows the latest days hold, newest day first. */
export function rowsByDay(rows: readonly TaskRow[], timezone: string, dayCount = 7): Record<string, number> {
  const stored = rows.filter((row) => row.local_date || row.source !== 'user');
  const counts = [...groupByLocalDate(stored, timezone)].map(([date, day]) => [date, day.length] as const);
  return Object.fromEntries(counts.sort(([a], [b]) => (a < b ? 1 : -1)).slice(0, dayCount));
}

/** The surfaces of some rows, each once, in the order in which they are met. */
export function collectSurfaces(rows: readonly TaskRow[]): string[] {
  return [...new Set(rows.flatMap((row) => row.surfaces ?? []))];
}

/** Rows oldest first; rows of one instant keep their order. */
export function byOccurrence(rows: readonly TaskRow[]): TaskRow[] {
  return rows.toSorted((a, b) =>
    a.occurred_at < b.occurred_at ? -1 : Number(a.occurred_at > b.occurred_at),
  );
}
