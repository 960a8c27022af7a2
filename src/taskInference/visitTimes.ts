import { ONE_DAY_MS, validateActivityEntry } from '@workmosaic/shared';

/** Nobody uses a page for longer without leaving it once. */
export const LONGEST_VISIT_MS = ONE_DAY_MS;
/** A computer can sleep through a weekend or a holiday with the page in front. */
const LONGEST_IN_FRONT_MS = 60 * ONE_DAY_MS;

/**
 * A reported visit with times that can be true: it ended before its report. Where it seems to have begun after that, or
 * months before, the clock was set back or the extension forgot the beginning, and its seconds tell when it began.
 */
export function withPossibleTimes(payload: unknown, nowMs: number): unknown {
  const { entry } = validateActivityEntry(payload);
  if (!entry) return payload;
  const [from, to] = [Date.parse(entry.focus_start), Date.parse(entry.focus_end)];
  const end = Math.min(to, nowMs);
  const canBegin = from <= end && end - from <= LONGEST_IN_FRONT_MS;
  if (Number.isNaN(from - to) || (canBegin && end === to)) return payload;
  const countedMs = Math.max(entry.input_active_seconds, entry.media_active_seconds) * 1000;
  const start = canBegin ? from : end - Math.min(countedMs, LONGEST_VISIT_MS);
  return {
    ...entry,
    focus_start: new Date(start).toISOString(),
    focus_end: new Date(end).toISOString(),
  };
}
