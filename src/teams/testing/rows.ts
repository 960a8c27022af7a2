import type { TaskEventRow } from '../../bridge/storeRows.ts';

export const NINE_MS = Date.parse('2026-03-10T09:00:00Z');

/** A final row that begins so many minutes after nine, and is active for all of its seconds. */
export function aRow(minute: number, seconds: number, changes: Partial<TaskEventRow> = {}): TaskEventRow {
  const startMs = NINE_MS + minute * 60_000;
  const [start, end] = [startMs, startMs + seconds * 1000].map((ms) => new Date(ms).toISOString());
  return {
    id: `row-${minute}`,
    user_id: 'ada',
    occurred_at: start,
    title: `Task ${minute}`,
    duration_minutes: Math.round(seconds / 60),
    active_seconds: seconds,
    source: 'inferred',
    inference_window: `[${start},${end})`,
    session_id: 'session',
    local_date: start.slice(0, 10),
    surfaces: ['app:Code'],
    evidence: null,
    settled: 1,
    description: null,
    activity: null,
    ...changes,
  };
}
