import { activeSecondsOf, rowExtent, shownTitle, sumOf, TASK_INFERENCE_CONFIG } from '@workmosaic/shared';
import type { ActivityItem, TaskEventRow } from '../../bridge/storeRows.ts';
import { joinActivity, stripInvisible } from '../../stats/index.ts';

export const SLIVER_FOLD_SEC = TASK_INFERENCE_CONFIG.GLANCE_SEC;
export const SLIVER_STRETCH_GAP_MS = TASK_INFERENCE_CONFIG.TIMELINE_IDLE_BREAK_SEC * 1000;

/** A timeline row, the person's own or a team member's. */
export type ExportRow = Partial<Omit<TaskEventRow, 'surfaces'>> & { is_live?: boolean };

/** Epoch milliseconds. */
export interface Extent {
  start: number;
  end: number;
}

/** All that the totals need of a block. */
export interface TimedTask extends Extent {
  title: string;
  activeSec: number;
}

export interface ExportBlock extends TimedTask {
  description?: string;
  /** One sentence about the whole session. */
  context?: string;
  activity: ActivityItem[];
  inProgress: boolean;
  isUser: boolean;
}

/** The blocks by start time, neighbours of one name as one. Of two rows with one id the first is used. */
export function blocksOf(rows: readonly ExportRow[], nowMs: number): ExportBlock[] {
  const byId = new Map<string, ExportBlock>();
  for (const row of rows) {
    if (!row.id || byId.has(row.id)) continue;
    const block = toBlock(row, nowMs);
    if (block) byId.set(row.id, block);
  }
  const pieces: ExportBlock[][] = [];
  for (const block of [...byId.values()].sort((a, b) => a.start - b.start)) {
    const last = pieces.at(-1);
    if (last && goesOn(last.at(-1)!, block)) last.push(block);
    else pieces.push([block]);
  }
  return pieces.map((piece) => (piece.length > 1 ? joined(piece) : piece[0]));
}

/** Quick switches bear the name of the task that took most of them, and often stand beside it. */
const goesOn = (block: ExportBlock, next: ExportBlock) =>
  block.title === next.title &&
  !block.isUser &&
  !next.isUser &&
  next.start - block.end <= SLIVER_STRETCH_GAP_MS;

function joined(blocks: readonly ExportBlock[]): ExportBlock {
  const textOf = (field: 'description' | 'context') =>
    [...new Set(blocks.flatMap((block) => block[field] ?? []))].join(' ') || undefined;
  return {
    ...blocks[0],
    end: Math.max(...blocks.map(({ end }) => end)),
    activeSec: sumOf(blocks, ({ activeSec }) => activeSec),
    description: textOf('description'),
    context: textOf('context'),
    activity: joinActivity(blocks.flatMap(({ activity }) => activity)),
    inProgress: blocks.some(({ inProgress }) => inProgress),
  };
}

function toBlock(row: ExportRow, nowMs: number): ExportBlock | null {
  const { start, end: statedEnd } = rowExtent(row);
  // 0 seconds count as not stated: the minutes are used then.
  const activeSec = activeSecondsOf(row) || (row.duration_minutes ?? 0) * 60;
  if (Number.isNaN(start) || !(activeSec > 0)) return null;
  const inProgress = row.is_live === true;
  const end = inProgress ? nowMs : statedEnd;
  return {
    title: stripInvisible(shownTitle(row.title ?? '')) || 'Untitled task',
    start,
    end: end > start ? end : start + activeSec * 1000,
    activeSec,
    description: row.description?.trim() || undefined,
    context: row.evidence?.trim() || undefined,
    activity: Array.isArray(row.activity) ? row.activity.filter(Boolean) : [],
    inProgress,
    isUser: row.source === 'user',
  };
}

/** A sitting lasts until the next pause that is longer than a short break. */
function sittingsOf(blocks: readonly Extent[]): Extent[] {
  const sittings: Extent[] = [];
  for (const { start, end } of blocks) {
    const sitting = sittings.at(-1);
    if (sitting && start - sitting.end <= SLIVER_STRETCH_GAP_MS) sitting.end = Math.max(sitting.end, end);
    else sittings.push({ start, end });
  }
  return sittings;
}

/** The time worked by the clock, short breaks included. The blocks must be in start order. */
export function sumWorkedMs(blocks: readonly Extent[]): number {
  return sittingsOf(blocks).reduce((sum, { start, end }) => sum + end - start, 0);
}

/** The pauses between blocks that are too long for `sumWorkedMs` to count as worked. */
export function untrackedGaps(blocks: readonly Extent[]): Extent[] {
  const sittings = sittingsOf(blocks);
  return sittings.slice(1).map(({ start }, index) => ({ start: sittings[index].end, end: start }));
}

/** What is printed as one: a block, or several glances in a row. */
export type ExportEntry =
  { kind: 'block'; block: ExportBlock } | { kind: 'scattered'; blocks: ExportBlock[] };

export function foldSlivers(blocks: readonly ExportBlock[]): ExportEntry[] {
  const entries: ExportEntry[] = [];
  let previous: ExportBlock | undefined;
  for (const block of blocks) {
    const continues =
      previous &&
      isSliver(previous) &&
      isSliver(block) &&
      block.start - previous.end <= SLIVER_STRETCH_GAP_MS;
    const last = entries.at(-1);
    if (!continues || !last) entries.push({ kind: 'block', block });
    else if (last.kind === 'scattered') last.blocks.push(block);
    else entries.splice(-1, 1, { kind: 'scattered', blocks: [last.block, block] });
    previous = block;
  }
  return entries;
}

function isSliver({ inProgress, isUser, activeSec }: ExportBlock): boolean {
  return !inProgress && !isUser && activeSec < SLIVER_FOLD_SEC;
}
