import { shiftDateKey, TASK_INFERENCE_CONFIG } from '@workmosaic/shared';
import { useEffect, useMemo, useRef } from 'react';
import { captureEvent } from '../analytics/index.ts';
import { doneEntryMinute, minuteToInstant, useDayDoneEntries } from '../done/index.ts';
import { localDateKey } from '../time/index.ts';
import {
  type BlockBreakdown,
  type BlockSubtask,
  breakDownBlock,
  type RibbonSegment,
  spanRibbonSegments,
  spansOfBlock,
  type TimelineBlock,
  useBlockSpans,
} from '../timeline/index.ts';
import type { FallbackBar } from './SpanRibbon.tsx';

export const isMainTask = (task: BlockSubtask): boolean =>
  task.minutes * 60 >= TASK_INFERENCE_CONFIG.GLANCE_SEC;

export interface BlockContent extends BlockBreakdown {
  segments: RibbonSegment[];
  fallbackBars: FallbackBar[];
  hasSpans: boolean;
  loadingSpans: boolean;
  spansFailed: boolean;
}

/** A block's content, read from this device unless the block is somebody else's. */
export function useBlockContent(block: TimelineBlock, isOwn: boolean): BlockContent {
  const { answer: read, loading, failed } = useBlockSpans(block, isOwn);
  const localDate = block.events[0]?.local_date || localDateKey(block.start_ms);
  const { answer: done } = useDayDoneEntries(isOwn ? localDate : '');

  return useMemo(() => {
    // The day on which work began also lists what got done by it after midnight.
    const days = [localDate, shiftDateKey(localDate, 1)];
    const doneItems = (done?.entries ?? []).flatMap((entry) =>
      days.map((day) => ({
        session_id: entry.session_id ?? '',
        kind: entry.kind,
        title: entry.title,
        atMs: minuteToInstant(day, doneEntryMinute(entry)),
      })),
    );
    const spans = spansOfBlock(read ?? [], block);
    const breakdown = breakDownBlock(block, spans, doneItems);
    const indexOf = ({ span_id }: { span_id: string }) => breakdown.taskIndexBySpanId.get(span_id) ?? null;
    return {
      ...breakdown,
      segments: spanRibbonSegments(spans, block.start_ms, block.end_ms, indexOf),
      fallbackBars: spans.length > 0 ? [] : stretchBars(breakdown.subtasks),
      hasSpans: spans.length > 0,
      loadingSpans: loading,
      spansFailed: failed,
    };
  }, [block, read, loading, failed, done, localDate]);
}

const stretchBars = (tasks: readonly BlockSubtask[]): FallbackBar[] =>
  tasks.flatMap(({ stretches, color }, taskIndex) =>
    stretches.map((stretch, index) => ({ ...stretch, key: `${taskIndex}-${index}`, color, taskIndex })),
  );

/** Tells the maker how long a block was looked at, never which. Gives the function that notes an opened pane. */
export function useDetailEvents(block: TimelineBlock, { kind, subtasks }: BlockContent) {
  const viewed = useRef(new Set<number>());
  const about = useRef<Record<string, unknown>>({});
  about.current = {
    block_kind: kind,
    n_tasks: subtasks.length,
    is_live: block.is_live,
    is_settling: block.is_settling,
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: a block that grows is still the one that was opened
  useEffect(() => {
    const openedAt = performance.now();
    viewed.current.clear();
    captureEvent('block_detail_opened', about.current);
    return () =>
      captureEvent('block_detail_closed', {
        dwell_sec: Math.floor((performance.now() - openedAt) / 1000),
        panes_viewed: viewed.current.size,
      });
  }, [block.key]);
  return (pane: number) => void (pane > 0 && viewed.current.add(pane));
}
