import type { TaskRow } from '../taskRow.ts';

/** A settled row of 4 March 2026 from one "HH:MM" (UTC) to another, fully active unless `minutes` says less. */
export function aRow(
  title: string,
  from: string,
  to: string,
  more: Partial<TaskRow> & { minutes?: number } = {},
): TaskRow {
  const { minutes, ...fields } = more;
  const [start, end] = [from, to].map((time) => `2026-03-04T${time}:00.000Z`);
  const spanSeconds = (Date.parse(end) - Date.parse(start)) / 1000;
  return {
    id: `${title}@${from}`,
    user_id: 'ada',
    title,
    occurred_at: start,
    duration_minutes: null,
    active_seconds: minutes === undefined ? spanSeconds : minutes * 60,
    source: 'inferred',
    inference_window: `[${start},${end})`,
    session_id: title,
    local_date: '2026-03-04',
    surfaces: [],
    evidence: null,
    settled: 1,
    description: null,
    activity: null,
    ...fields,
  };
}

const clock = (ms: number) => new Date(ms).toISOString().slice(11, 16);

/** Blocks as text, "09:00-09:40 Title". */
export const told = (blocks: { start_ms: number; end_ms: number; title: string }[]): string[] =>
  blocks.map((block) => `${clock(block.start_ms)}-${clock(block.end_ms)} ${block.title}`);
