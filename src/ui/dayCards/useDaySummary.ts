import { useEffect, useMemo, useState } from 'react';
import type { BlockRow } from '../../bridge/storeRows.ts';
import { useDayBlocks } from '../blocks/index.ts';
import { desktopApi } from '../desktopApi.ts';
import type { BlockSpan } from '../surfaces/index.ts';
import { endOfLocalDay } from '../time/index.ts';
import { type DaySummary, summarizeDaySpans } from '../timeline/index.ts';

const NO_BLOCKS: readonly BlockRow[] = [];

/** Where a day's time went and what was held back on it; the summary is absent until the first answer. */
export function useDaySummary(
  dayStartMs: number,
  dayKey: string,
  daySig: string,
  userId: string | undefined,
  topSurfaces = 5,
): { summary: DaySummary | undefined; blocks: readonly BlockRow[] } {
  const [spans, setSpans] = useState<BlockSpan[]>();

  // biome-ignore lint/correctness/useExhaustiveDependencies: a day whose rows changed is read again
  useEffect(() => {
    let isCurrent = true;
    const show = (next: BlockSpan[]) => isCurrent && setSpans(next);
    const window = { from: dayStartMs, to: endOfLocalDay(dayStartMs), userId };
    Promise.resolve(desktopApi()?.spans.getForBlock(window)).then(
      (answer) => show(answer?.spans ?? []),
      () => show([]),
    );
    return () => {
      isCurrent = false;
    };
  }, [dayStartMs, daySig, userId]);

  const blocks = useDayBlocks(dayKey, userId, daySig) ?? NO_BLOCKS;
  const summary = useMemo(() => spans && summarizeDaySpans(spans, topSurfaces), [spans, topSurfaces]);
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
