import {
  absorbShortBlocks,
  type BlockSeed,
  blockTotalMinutes,
  bridgeSameTitleGaps,
  isRestless,
  joinShortestBlocks,
  type MergeOptions,
  MIXED_TITLE,
  seedTimelineBlock,
  TIMELINE_MERGE_OPTIONS,
} from './blockSeeds.ts';
import { byOccurrence, collectSurfaces, type TaskRow } from './taskRow.ts';

export { groupByLocalDate, rowsByDay } from './taskRow.ts';

/** A title's part of some time; `minutes` are not rounded. */
export interface TitleShare {
  title: string;
  minutes: number;
  /** 0 to 1 */
  share: number;
}

/** One readable piece of a day, as every timeline draws it. */
export interface TimelineBlock {
  /** Id of the first row with the block's title: the same rows give the same key. */
  key: string;
  title: string;
  start_ms: number;
  end_ms: number;
  /** Wall-clock length. */
  span_minutes: number;
  /** Credited minutes of the block's title, or of its pool. */
  dominant_minutes: number;
  total_minutes: number;
  focus_ratio: number;
  /** No task dominates. */
  is_mixed: boolean;
  /** One of two columns over the same window. */
  is_shared: boolean;
  /** Holds a row that the person added. */
  is_user: boolean;
  is_live: boolean;
  /** Holds a row that can still be derived anew. */
  is_settling: boolean;
  surfaces: string[];
  /** Every task of the block, largest first; time without one stands under "Mixed". */
  multitasks: TitleShare[];
  /** Oldest first. */
  events: TaskRow[];
  /** The named stretch group that titles the block. */
  edit?: { localDate: string; index: number };
}

/** Folds the rows of a day into readable blocks, in start order. */
export function mergeTimelineBlocks(
  rows: readonly TaskRow[],
  overrides: Partial<MergeOptions> = {},
): TimelineBlock[] {
  const options = { ...TIMELINE_MERGE_OPTIONS, ...overrides };
  const seeds = rows.map((row) => seedTimelineBlock(row, options)).filter((seed) => seed !== undefined);
  seeds.sort((a, b) => a.start_ms - b.start_ms);
  absorbShortBlocks(seeds, options);
  bridgeSameTitleGaps(seeds, options);
  const blocks = seeds.flatMap((seed) => splitBlockByDominance(seed, options));
  if (blocks.length <= options.maxBlocks || !isRestless(seeds)) return blocks;
  joinShortestBlocks(seeds, options);
  return seeds.flatMap((seed) => splitBlockByDominance(seed, { ...options, maxColumns: 1 }));
}

/** Minutes by title as shares, largest first; equal ones keep their order. */
export function rankShares(minutesByTitle: Iterable<[string, number]>): TitleShare[] {
  const entries = [...minutesByTitle];
  const total = entries.reduce((sum, [, minutes]) => sum + minutes, 0);
  return entries
    .map(([title, minutes]) => ({ title, minutes, share: total === 0 ? 0 : minutes / total }))
    .sort((a, b) => b.minutes - a.minutes);
}

/** One block for a task that dominates, two columns for two that share the time, else a mixed block. */
export function splitBlockByDominance(seed: BlockSeed, options: MergeOptions): TimelineBlock[] {
  const total = blockTotalMinutes(seed);
  const ranked = [...seed.active].sort(([, a], [, b]) => b - a);
  if (ranked.length === 0) return [makeTimelineBlock(seed, undefined, total, { mixed: true })];

  const shareOf = (minutes: number, ofNothing: number) => (total === 0 ? ofNothing : minutes / total);
  const [[topTitle, topMinutes], second] = ranked;
  const topShare = shareOf(topMinutes, 1);
  const isNearTie = second !== undefined && shareOf(second[1], 0) >= options.nearTieRatio * topShare;
  if (seed.locked || (topShare >= options.dominantMinShare && !isNearTie)) {
    return [makeTimelineBlock(seed, topTitle, total)];
  }

  const columns = ranked
    .filter(([, minutes]) => shareOf(minutes, 0) >= options.columnMinShare)
    .slice(0, options.maxColumns);
  return columns.length > 1
    ? columns.map(([title]) => makeTimelineBlock(seed, title, total, { shared: true }))
    : [makeTimelineBlock(seed, topTitle, total, { mixed: true })];
}

/** A block of the seed's window; `title` is the task that it stands for, if any. */
export function makeTimelineBlock(
  seed: BlockSeed,
  title: string | undefined,
  totalMinutes: number,
  { shared = false, mixed = false } = {},
): TimelineBlock {
  const events = byOccurrence(seed.events);
  const titled = title === undefined ? events : events.filter((row) => row.title === title);
  const dominantMinutes = title === undefined ? seed.pooled : (seed.active.get(title) ?? 0);
  const pool: [string, number][] = seed.pooled > 0 ? [[MIXED_TITLE, seed.pooled]] : [];
  return {
    key: (titled[0] ?? events[0]).id,
    title: mixed || title === undefined ? MIXED_TITLE : title,
    start_ms: seed.start_ms,
    end_ms: seed.end_ms,
    span_minutes: Math.round((seed.end_ms - seed.start_ms) / 60_000),
    dominant_minutes: Math.round(dominantMinutes),
    total_minutes: Math.round(totalMinutes),
    focus_ratio: totalMinutes === 0 ? 1 : dominantMinutes / totalMinutes,
    is_mixed: mixed,
    is_shared: shared,
    is_user: seed.locked,
    is_live: seed.live,
    is_settling: events.some((row) => row.settled === 0),
    surfaces: collectSurfaces(titled),
    multitasks: rankShares([...seed.active, ...pool]),
    events,
  };
}

/** The rows that take a new name when the block is renamed. */
export function inferredEventIds(block: TimelineBlock): string[] {
  if (block.is_mixed || block.is_live || block.is_settling || block.is_user) return [];
  return block.events
    .filter((row) => row.title === block.title && row.settled !== 0 && row.source === 'inferred')
    .map((row) => row.id);
}

/** The rows that go when a block of the person's own is deleted. */
export function userEventIds(block: TimelineBlock): string[] {
  return block.is_user ? block.events.filter((row) => row.source === 'user').map((row) => row.id) : [];
}
