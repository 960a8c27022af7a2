import { rowEndMs } from '@workmosaic/shared';
import type { TaskRow } from './taskRow.ts';
import type { TimelineBlock } from './timelineBlocks.ts';

export interface Stretch {
  startMs: number;
  endMs: number;
}

/** A row stands for at least this long. */
export const STRETCH_MIN_MS = 60_000;
export const STRETCH_MERGE_GAP_MS = 60_000;

type Bounds = Pick<TimelineBlock, 'start_ms' | 'end_ms'>;

/** When a row was worked on, inside the block's window. */
export function rowStretch(row: TaskRow, block: Bounds): Stretch | undefined {
  const startMs = Date.parse(row.occurred_at);
  if (Number.isNaN(startMs)) return undefined;
  const endMs = Math.max(rowEndMs(row) ?? startMs, startMs + STRETCH_MIN_MS);
  return { startMs: Math.max(startMs, block.start_ms), endMs: Math.min(endMs, block.end_ms) };
}

/** The same time in as few stretches as possible, by start. */
export function mergeStretches(stretches: readonly Stretch[]): Stretch[] {
  const merged: Stretch[] = [];
  for (const stretch of stretches.toSorted((a, b) => a.startMs - b.startMs)) {
    const last = merged.at(-1);
    if (last && stretch.startMs - last.endMs <= STRETCH_MERGE_GAP_MS) {
      last.endMs = Math.max(last.endMs, stretch.endMs);
    } else {
      merged.push({ ...stretch });
    }
  }
  return merged;
}
