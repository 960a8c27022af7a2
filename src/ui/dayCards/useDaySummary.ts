import { useEffect, useMemo } from 'react';
import { useDayBlocks } from '../blocking/index.ts';
import { endOfLocalDay } from '../time/index.ts';
import { readSpans, summarizeDaySpans } from '../timeline/index.ts';
import { useRequest } from '../useRequest.ts';

const VISITS_POLL_MS = 30_000;

/** Where a day's time went and what was held back on it. A day whose rows changed is read again. */
export function useDaySummary(
  dayStartMs: number,
  dayKey: string,
  daySig: string,
  userId: string | undefined,
  topSurfaces = 5,
) {
  const read = async () => {
    const spans = await readSpans({ from: dayStartMs, to: endOfLocalDay(dayStartMs), userId });
    return summarizeDaySpans(spans, topSurfaces);
  };
  const summary = useRequest(`${userId} ${dayStartMs}`, read, { refreshKey: daySig });
  useEffect(() => whileDayRuns(dayStartMs, summary.refresh), [dayStartMs, summary.refresh]);
  const blocks = useDayBlocks(dayKey, userId, daySig);
  return useMemo(() => ({ summary, blocks }), [summary, blocks]);
}

/**
 * Refreshes every half minute: visits are stored without a push, which comes only when they are named and change a
 * row.
 */
function whileDayRuns(dayStartMs: number, refresh: () => void): () => void {
  const refreshWhenSeen = () => {
    if (!document.hidden && Date.now() < endOfLocalDay(dayStartMs)) refresh();
  };
  const timer = setInterval(refreshWhenSeen, VISITS_POLL_MS);
  document.addEventListener('visibilitychange', refreshWhenSeen);
  return () => {
    clearInterval(timer);
    document.removeEventListener('visibilitychange', refreshWhenSeen);
  };
}

/** Seconds of the live task that no span holds yet. */
export function liveExtraSeconds(
  lastSpanEndMs: number | null | undefined,
  liveStartMs: number | undefined,
  liveEndMs: number | undefined,
): number {
  if (liveStartMs === undefined || liveEndMs === undefined) return 0;
  return Math.max(0, Math.round((liveEndMs - Math.max(lastSpanEndMs ?? 0, liveStartMs)) / 1000));
}
