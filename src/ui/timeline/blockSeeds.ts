import { highestBy, ONE_MINUTE_MS, parseWindowEnd, statedActiveSeconds, sumOf } from '@workmosaic/shared';
import type { TaskRow } from './taskRow.ts';

export interface MergeOptions {
  /** A shorter block is absorbed by a neighbour; a shorter neighbour may always absorb. */
  minReadableMinutes: number;
  /** The largest gap that is closed between two blocks. */
  maxBridgeGapMinutes: number;
  /** The share that a title needs to name a block alone, and keeps when something is merged in. */
  dominantMinShare: number;
  /** A second title with this part of the top share makes the block a near tie. */
  nearTieRatio: number;
  columnMinShare: number;
  maxColumns: number;
  /** So many are drawn of a restless day. */
  maxBlocks: number;
  /** Length of a row that has neither a window nor a time. */
  defaultDurationMinutes: number;
}

export const TIMELINE_MERGE_OPTIONS: Readonly<MergeOptions> = {
  minReadableMinutes: 15,
  maxBridgeGapMinutes: 10,
  dominantMinShare: 0.5,
  nearTieRatio: 0.8,
  columnMinShare: 0.2,
  maxColumns: 2,
  maxBlocks: 16,
  defaultDurationMinutes: 30,
};

export const MIXED_TITLE = 'Mixed';
export const MIN_BLOCK_MS = 60_000;
const RESTLESS_OWN_SHARE = 0.7;

/** A block while rows are folded into it; changed in place. */
export interface BlockSeed {
  start_ms: number;
  end_ms: number;
  /** Credited minutes by title, in the order in which the titles came; never holds "Mixed". */
  active: Map<string, number>;
  /** Credited minutes without a task. */
  pooled: number;
  events: TaskRow[];
  /** Holds a row that the person added. */
  locked: boolean;
  live: boolean;
  /** Kept until the next merge. */
  summary?: SeedSummary;
}

export function seedTimelineBlock(row: TaskRow, options: MergeOptions): BlockSeed | undefined {
  const startMs = Date.parse(row.occurred_at);
  if (Number.isNaN(startMs)) return undefined;

  const activeSeconds = statedActiveSeconds(row);
  const lengthMs = (activeSeconds ?? options.defaultDurationMinutes * 60) * 1000;
  const statedEndMs = parseWindowEnd(row) ?? startMs + lengthMs;
  const endMs = Math.max(statedEndMs, startMs + MIN_BLOCK_MS);
  const minutes = activeSeconds === undefined ? (endMs - startMs) / ONE_MINUTE_MS : activeSeconds / 60;
  const isPool = row.title === MIXED_TITLE;
  return {
    start_ms: startMs,
    end_ms: endMs,
    active: new Map(isPool ? [] : [[row.title, minutes]]),
    pooled: isPool ? minutes : 0,
    events: [row],
    locked: row.source === 'user',
    live: row.is_live === true,
  };
}

/** The person's own rows and the live row keep a block of their own. */
export const isPinnedBlock = (seed: BlockSeed): boolean => seed.locked || seed.live;

/** What a seed's titles come to. A merge asks for it again and again while the seed stays as it is. */
interface SeedSummary {
  /** The title with the most active minutes, the first one on equal minutes. */
  topTitle?: string;
  topMinutes: number;
  totalMinutes: number;
}

function summaryOf(seed: BlockSeed): SeedSummary {
  if (seed.summary) return seed.summary;
  const summary: SeedSummary = { topMinutes: 0, totalMinutes: seed.pooled };
  for (const [title, minutes] of seed.active) {
    summary.totalMinutes += minutes;
    if (summary.topTitle === undefined || minutes > summary.topMinutes) {
      summary.topTitle = title;
      summary.topMinutes = minutes;
    }
  }
  seed.summary = summary;
  return summary;
}

export const blockTotalMinutes = (seed: BlockSeed): number => summaryOf(seed).totalMinutes;

export const topActiveTitle = (seed: BlockSeed): string | undefined => summaryOf(seed).topTitle;

const isShort = (seed: BlockSeed, options: MergeOptions) =>
  seed.end_ms - seed.start_ms < options.minReadableMinutes * ONE_MINUTE_MS;

/** Whether the candidate can take the seed in and still have one title that stands for it. */
export function mergeKeepsDominant(candidate: BlockSeed, seed: BlockSeed, options: MergeOptions): boolean {
  if (isShort(candidate, options)) return true;
  const total = blockTotalMinutes(candidate) + blockTotalMinutes(seed);
  if (total <= 0) return true;
  let largest = summaryOf(candidate).topMinutes;
  for (const [title, minutes] of seed.active) {
    largest = Math.max(largest, minutes + (candidate.active.get(title) ?? 0));
  }
  return largest / total >= options.dominantMinShare;
}

const isSameTask = (candidate: BlockSeed, seed: BlockSeed): boolean =>
  topActiveTitle(seed) !== undefined && topActiveTitle(candidate) === topActiveTitle(seed);

function canAbsorb(
  candidate: BlockSeed | undefined,
  seed: BlockSeed,
  gapMs: number,
  options: MergeOptions,
): boolean {
  return (
    candidate !== undefined &&
    !isPinnedBlock(candidate) &&
    gapMs <= options.maxBridgeGapMinutes * ONE_MINUTE_MS &&
    mergeKeepsDominant(candidate, seed, options)
  );
}

/** The neighbour that should absorb the seed at `index`, or -1: the same task first, then the larger, then the nearer. */
export function pickMergeNeighbour(
  seeds: readonly BlockSeed[],
  index: number,
  options: MergeOptions,
): number {
  const seed = seeds[index];
  const before = seeds[index - 1];
  const after = seeds[index + 1];
  const gapBeforeMs = before ? seed.start_ms - before.end_ms : 0;
  const gapAfterMs = after ? after.start_ms - seed.end_ms : 0;
  const fitsBefore = canAbsorb(before, seed, gapBeforeMs, options);
  const fitsAfter = canAbsorb(after, seed, gapAfterMs, options);
  if (!fitsBefore) return fitsAfter ? index + 1 : -1;
  if (!fitsAfter) return index - 1;

  const prefersAfter =
    Number(isSameTask(after, seed)) - Number(isSameTask(before, seed)) ||
    blockTotalMinutes(after) - blockTotalMinutes(before) ||
    Math.max(0, gapBeforeMs) - Math.max(0, gapAfterMs);
  return prefersAfter > 0 ? index + 1 : index - 1;
}

/** Folds the seed at `source` into the one at `target` and takes it off the list. */
export function mergeBlockInto(seeds: BlockSeed[], target: number, source: number): void {
  const into = seeds[target];
  const from = seeds[source];
  into.start_ms = Math.min(into.start_ms, from.start_ms);
  into.end_ms = Math.max(into.end_ms, from.end_ms);
  for (const [title, minutes] of from.active) {
    into.active.set(title, (into.active.get(title) ?? 0) + minutes);
  }
  into.pooled += from.pooled;
  into.events.push(...from.events);
  into.locked ||= from.locked;
  into.live ||= from.live;
  into.summary = undefined;
  seeds.splice(source, 1);
}

/** The length of a short block that a neighbour can absorb; infinite for every other block. */
function absorbableMs(seeds: readonly BlockSeed[], index: number, options: MergeOptions): number {
  const seed = seeds[index];
  const isAbsorbable =
    !isPinnedBlock(seed) && isShort(seed, options) && pickMergeNeighbour(seeds, index, options) !== -1;
  return isAbsorbable ? seed.end_ms - seed.start_ms : Number.POSITIVE_INFINITY;
}

/**
 * Folds short blocks into neighbours, the shortest first, until none can be folded. A merge changes the outlook
 * of the merged block and of those beside it only, so what is known of all others is kept from pass to pass.
 */
export function absorbShortBlocks(seeds: BlockSeed[], options: MergeOptions): void {
  const lengths = seeds.map((_, index) => absorbableMs(seeds, index, options));
  for (;;) {
    let index = 0;
    for (let at = 1; at < lengths.length; at++) if (lengths[at] < lengths[index]) index = at;
    if (!(lengths[index] < Number.POSITIVE_INFINITY)) return;
    const target = pickMergeNeighbour(seeds, index, options);
    mergeBlockInto(seeds, target, index);
    lengths.splice(index, 1);
    const merged = Math.min(target, index);
    const last = Math.min(merged + 1, seeds.length - 1);
    for (let changed = Math.max(0, merged - 1); changed <= last; changed++) {
      lengths[changed] = absorbableMs(seeds, changed, options);
    }
  }
}

/** Joins neighbours of one task across small gaps. */
export function bridgeSameTitleGaps(seeds: BlockSeed[], options: MergeOptions): void {
  const maxGapMs = options.maxBridgeGapMinutes * ONE_MINUTE_MS;
  for (let index = 0; index + 1 < seeds.length; ) {
    const [seed, next] = [seeds[index], seeds[index + 1]];
    const title = topActiveTitle(seed);
    const joins =
      !isPinnedBlock(seed) &&
      !isPinnedBlock(next) &&
      next.start_ms - seed.end_ms <= maxGapMs &&
      title !== undefined &&
      title === topActiveTitle(next);
    if (joins) mergeBlockInto(seeds, index, index + 1);
    else index++;
  }
}

/** Whether the day went by in short switches. On others, most of a block's time belongs to the task that names it. */
export function isRestless(seeds: readonly BlockSeed[]): boolean {
  const ownMinutes = sumOf(seeds, (seed) => summaryOf(seed).topMinutes);
  return ownMinutes < RESTLESS_OWN_SHARE * sumOf(seeds, blockTotalMinutes);
}

/** Joins neighbours whatever they hold, the shortest first, until the day can be read. */
export function joinShortestBlocks(seeds: BlockSeed[], options: MergeOptions): void {
  const maxGapMs = options.maxBridgeGapMinutes * ONE_MINUTE_MS;
  const lengthOf = (index: number) => seeds[index + 1].end_ms - seeds[index].start_ms;
  const canJoin = (index: number) =>
    !isPinnedBlock(seeds[index]) &&
    !isPinnedBlock(seeds[index + 1]) &&
    seeds[index + 1].start_ms - seeds[index].end_ms <= maxGapMs;
  while (seeds.length > options.maxBlocks) {
    const pairs = seeds.slice(1).map((_, index) => index);
    const shortest = highestBy(pairs.filter(canJoin), (index) => -lengthOf(index));
    if (shortest === undefined) return;
    mergeBlockInto(seeds, shortest, shortest + 1);
  }
}
