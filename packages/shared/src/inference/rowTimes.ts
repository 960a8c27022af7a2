/**
 * What a timeline row tells about its time. Rows of older versions have no seconds, rows of other programs and
 * computers may lack any of it.
 */
export interface RowTimes {
  occurred_at?: string | null;
  /** `[start,end)`, by the clock. */
  inference_window?: unknown;
  active_seconds?: unknown;
  duration_minutes?: unknown;
}

/** How long the person worked during the row, breaks left out; undefined for a row that doesn't say. */
export function statedActiveSeconds({ active_seconds, duration_minutes }: RowTimes): number | undefined {
  if (typeof active_seconds === 'number') return active_seconds;
  return typeof duration_minutes === 'number' ? duration_minutes * 60 : undefined;
}

export const activeSecondsOf = (row: RowTimes): number => statedActiveSeconds(row) ?? 0;

/** Finds the end in `[start,end)`. Either end may stand in quotes, and the last bracket may be of either kind. */
const WINDOW_END = /^\s*[[(][^,]+,\s*"?([^",)\]]+?)"?\s*[\])]/;

/** When a row ended by the clock, as its window states it. */
export function parseWindowEnd({ inference_window }: Pick<RowTimes, 'inference_window'>): number | null {
  if (typeof inference_window !== 'string') return null;
  const endMs = Date.parse(WINDOW_END.exec(inference_window)?.[1] ?? '');
  return Number.isNaN(endMs) ? null : endMs;
}

/**
 * When a row ended by the clock. Its active time leaves breaks out and would end it too early, so that only counts
 * for a row without a window. Null for one without a start either.
 */
export function rowEndMs(row: RowTimes): number | null {
  const startMs = Date.parse(row.occurred_at ?? '');
  return parseWindowEnd(row) ?? (Number.isNaN(startMs) ? null : startMs + activeSecondsOf(row) * 1000);
}

/** From start to end by the clock. A row whose window ends before it starts lasts as long as it was worked on. */
export function rowExtent(row: RowTimes): { start: number; end: number } {
  const start = Date.parse(row.occurred_at ?? '');
  const end = parseWindowEnd(row);
  return { start, end: end !== null && end > start ? end : start + activeSecondsOf(row) * 1000 };
}

/**
 * Whether a visit is one of those that a row, or a block of rows, was made of: with all its time, never with a part. Its
 * end tells, for it may begin some seconds before the row's, while the one before was still open.
 */
export function holdsVisit(
  { start, end }: { start: number; end: number },
  { last_active_at }: { last_active_at: number },
): boolean {
  return start < last_active_at && Math.floor(last_active_at) <= end;
}
