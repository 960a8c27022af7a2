import type { Bracket, Measurement } from './outcomeRecord.ts';

/** Not derived from the timeline's thresholds: the work on a push goes on across pauses of hours. */
export const OUTCOME_CONSTANTS = Object.freeze({ IDLE_GAP_SEC: 14_400, MAX_LOOKBACK_SEC: 259_200 });

export interface LedgerSpan {
  user_id?: string;
  first_opened_at: number;
  last_active_at?: number;
  active_seconds?: number;
  coding?: boolean;
}

export interface SpanInterval extends Bracket {
  sec: number;
}

/** The spans of coding, and those that can't be judged. Each list is sorted by `from`. */
export interface SpanIndex {
  coding: SpanInterval[];
  unjudged: SpanInterval[];
}

export interface PushTimes {
  pushedAt: number;
  /** The previous push to the same branch. */
  prevPushAt?: number | null;
  gapSec?: number;
  lookbackSec?: number;
}

const isTime = (value: unknown): value is number => Number.isFinite(value);

/** The ledger holds the spans of every account on the machine. A span without an account counts for all of them. */
export function buildSpanIndex<Span extends LedgerSpan>(
  spans: readonly Span[],
  userId?: string | null,
  judge?: (span: Span) => boolean | undefined,
): SpanIndex {
  const index: SpanIndex = { coding: [], unjudged: [] };
  for (const span of spans) {
    const { user_id, first_opened_at: from, last_active_at, active_seconds } = span;
    if ((userId && user_id && user_id !== userId) || !isTime(from)) continue;
    const coding = span.coding ?? judge?.(span);
    if (coding === false) continue;
    const interval = { from, to: isTime(last_active_at) ? last_active_at : from, sec: active_seconds ?? 0 };
    (coding === true ? index.coding : index.unjudged).push(interval);
  }
  for (const intervals of [index.coding, index.unjudged]) intervals.sort((a, b) => a.from - b.from);
  return index;
}

/** The position of the last interval that starts at or before the instant; -1 when there is none. */
function lastAtOrBefore(intervals: readonly SpanInterval[], instant: number): number {
  let [low, high] = [0, intervals.length];
  while (low < high) {
    const middle = (low + high) >>> 1;
    if (intervals[middle].from <= instant) low = middle + 1;
    else high = middle;
  }
  return low - 1;
}

/**
 * The time from the start of the last stretch of coding until the push. It begins no earlier than the previous push and
 * the look-back. Commit dates don't limit it: the first commit of a batch is usually made at the end of the work.
 */
export function computeBracket(times: PushTimes, coding: readonly SpanInterval[]): Bracket | null {
  const { IDLE_GAP_SEC, MAX_LOOKBACK_SEC } = OUTCOME_CONSTANTS;
  const { pushedAt, prevPushAt, gapSec = IDLE_GAP_SEC, lookbackSec = MAX_LOOKBACK_SEC } = times;
  const last = isTime(pushedAt) ? lastAtOrBefore(coding, pushedAt) : -1;
  if (last < 0) return null;
  const floor = Math.max(pushedAt - lookbackSec * 1000, isTime(prevPushAt) ? prevPushAt : -Infinity);
  let chainStart = coding[last].from;
  for (let at = last - 1; at >= 0 && chainStart > floor; at--) {
    if (chainStart - coding[at].to >= gapSec * 1000) break;
    chainStart = coding[at].from;
  }
  // If the clock was set back, the previous push has a later time than this one.
  return { from: Math.min(Math.max(chainStart, floor), pushedAt), to: pushedAt };
}

/** A span is credited its share of the overlap, and never more than the overlap lasted. */
function secondsWithin(bracket: Bracket, intervals: readonly SpanInterval[]): number {
  let seconds = 0;
  for (let at = lastAtOrBefore(intervals, bracket.to); at >= 0; at--) {
    const { from, to, sec } = intervals[at];
    const overlapMs = Math.min(to, bracket.to) - Math.max(from, bracket.from);
    if (overlapMs > 0) seconds += Math.min((sec * overlapMs) / Math.max(1, to - from), overlapMs / 1000);
    else if (from < bracket.from) break;
  }
  return Math.round(seconds);
}

/** Null when no coding came before the push. */
export function measurePush(times: PushTimes, index: SpanIndex): Measurement | null {
  const bracket = computeBracket(times, index.coding);
  if (!bracket) return null;
  const coding = secondsWithin(bracket, index.coding);
  return {
    observed_coding_seconds: coding > 0 ? coding : null,
    unjudged_seconds: secondsWithin(bracket, index.unjudged),
    bracket,
  };
}
