import { ONE_DAY_MS } from '@workmosaic/shared';
import { useEffect, useMemo } from 'react';
import { useDayBlocks } from '../blocking/index.ts';
import { desktopApi } from '../desktopApi.ts';
import { summarizeDaySpans } from '../timeline/index.ts';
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
    const day = await desktopApi()?.spans.getForDay(dayKey);
    return { ...summarizeDaySpans(day?.spans ?? [], topSurfaces), activeSeconds: day?.activeSeconds ?? 0 };
  };
  const summary = useRequest(`${userId} ${dayKey}`, read, { refreshKey: daySig });
  useEffect(() => whileDayRuns(dayStartMs, summary.refresh), [dayStartMs, summary.refresh]);
  const blocks = useDayBlocks(dayKey, userId, daySig);
  return useMemo(() => ({ summary, blocks }), [summary, blocks]);
}

/**
 * Refreshes every half minute: the visit that is going on grows without a push, which comes only when visits are named
 * and change a row. A day goes on past midnight as long as its last row does.
 */
function whileDayRuns(dayStartMs: number, refresh: () => void): () => void {
  const refreshWhenSeen = () => {
    if (!document.hidden && Date.now() < dayStartMs + 2 * ONE_DAY_MS) refresh();
  };
  const timer = setInterval(refreshWhenSeen, VISITS_POLL_MS);
  document.addEventListener('visibilitychange', refreshWhenSeen);
  return () => {
    clearInterval(timer);
    document.removeEventListener('visibilitychange', refreshWhenSeen);
  };
}
