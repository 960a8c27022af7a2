import { ONE_DAY_MS, ONE_MINUTE_MS } from '@workmosaic/shared';
import { buildRangeBlocks } from '../../src/ui/timeline/dayBlocks.ts';
import { groupByLocalDate, type TaskRow } from '../../src/ui/timeline/taskRow.ts';
import { mergeTimelineBlocks } from '../../src/ui/timeline/timelineBlocks.ts';
import { below, medianMs } from '../tools/benchFigures.ts';

const TIMEZONE = 'Europe/Berlin';
const WARM_UP_MS = 500;
const FIRST_DAY_MS = Date.parse('2026-01-05T07:00:00Z');

/** Rows of one to three minutes whose tasks alternate, the busiest day that a merge can meet. */
function busyRows(count: number, days: number, withDay: boolean): TaskRow[] {
  return Array.from({ length: count }, (_, index) => {
    const day = index % days;
    const startMs = FIRST_DAY_MS + day * ONE_DAY_MS + Math.floor(index / days) * 1.4 * ONE_MINUTE_MS;
    const endMs = startMs + (1 + (index % 3)) * ONE_MINUTE_MS;
    const [start, end] = [startMs, endMs].map((ms) => new Date(ms).toISOString());
    return {
      id: String(index),
      user_id: 'ada',
      title: `Task ${(index * 7) % 23}`,
      occurred_at: start,
      duration_minutes: null,
      active_seconds: (endMs - startMs) / 1000,
      source: 'inferred',
      inference_window: `[${start},${end})`,
      session_id: null,
      local_date: withDay ? start.slice(0, 10) : null,
      surfaces: ['app:Code', 'github.com'],
      evidence: null,
      settled: 1,
      description: null,
      activity: null,
    };
  });
}

/** The median of some runs in milliseconds, once the code is warm as it is in a window that people use. */
function warmMedianMs(run: () => unknown): number {
  const warmUntilMs = performance.now() + WARM_UP_MS;
  while (performance.now() < warmUntilMs) run();
  return medianMs(run, 51);
}

const row = (name: string, goalMs: number, run: () => unknown) =>
  below(name, warmMedianMs(run), 'ms', goalMs);

export function benchPages() {
  const day = busyRows(500, 1, true);
  const quarter = busyRows(30_000, 90, true);
  const quarterWithoutDays = busyRows(30_000, 90, false);
  const week = [...groupByLocalDate(quarter, TIMEZONE).keys()].slice(0, 7);
  return [
    row('merge a day of 500 rows', 3, () => mergeTimelineBlocks(day)),
    row('group 90 days of 30,000 rows', 50, () => groupByLocalDate(quarter, TIMEZONE)),
    row('group 90 days of 30,000 rows that name no day', 50, () =>
      groupByLocalDate(quarterWithoutDays, TIMEZONE),
    ),
    row('draw a week out of 90 days', 50, () => buildRangeBlocks({}, quarter, week, TIMEZONE)),
  ];
}
