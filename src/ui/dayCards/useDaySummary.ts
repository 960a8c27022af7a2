import { useMemo } from 'react';
import { useDayBlocks } from '../blocks/index.ts';
import { endOfLocalDay } from '../time/index.ts';
import { readSpans, summarizeDaySpans } from '../timeline/index.ts';
import { useRequest } from '../useRequest.ts';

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
  const blocks = useDayBlocks(dayKey, userId, daySig);
  return useMemo(() => ({ summary, blocks }), [summary, blocks]);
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
