/** Folds a day's rows into fewer ones. Detail is lost, time never is. */
import {
  activeSecondsOf,
  highestBy,
  MIXED_POOL_TITLE,
  rankedTotals,
  rowEndMs,
  sumOf,
  TASK_INFERENCE_CONFIG,
} from '@workmosaic/shared';
import type { TaskEventRow } from '../../bridge/storeRows.ts';

export type BlockSource = Pick<TaskEventRow, 'id' | 'occurred_at' | 'title'> & Partial<TaskEventRow>;

/** Stands for several rows. */
interface FoldedRow extends BlockSource {
  foldedIds: string[];
  /** They are of several tasks, so that it has no activity and no ticket of its own. */
  isMixed?: true;
}

const { GLANCE_SEC, TIMELINE_IDLE_BREAK_SEC } = TASK_INFERENCE_CONFIG;
const FOLD_GAP_MS = TIMELINE_IDLE_BREAK_SEC * 1000;

/** The rows that a row stands for. */
export const idsOf = (row: BlockSource): string[] =>
  'foldedIds' in row ? (row as FoldedRow).foldedIds : [row.id];

export const isMixed = (row: BlockSource): boolean => 'isMixed' in row;

export const surfacesOf = ({ surfaces }: BlockSource): string[] => (Array.isArray(surfaces) ? surfaces : []);

/** A row with its times, which are read from texts. */
interface Piece {
  row: BlockSource;
  startMs: number;
  endMs: number;
  sec: number;
}

const pieceOf = (row: BlockSource): Piece => ({
  row,
  startMs: Date.parse(row.occurred_at),
  endMs: rowEndMs(row)!,
  sec: activeSecondsOf(row),
});

/** The rows by start. Glances that follow each other become one, "Mixed" or called after the task that took most of it. */
export function foldSubFloorRows(rows: readonly (BlockSource | null | undefined)[]): BlockSource[] {
  const pieces = rows
    .filter((row): row is BlockSource => Boolean(row?.id))
    .map(pieceOf)
    .filter(({ startMs }) => !Number.isNaN(startMs))
    .sort((a, b) => a.startMs - b.startMs);
  const groups: Piece[][] = [];
  for (const piece of pieces) {
    const group = groups.at(-1);
    const last = group?.at(-1);
    if (last && isGlance(last) && isGlance(piece) && piece.startMs - last.endMs <= FOLD_GAP_MS)
      group!.push(piece);
    else groups.push([piece]);
  }
  return groups.map((group) =>
    group.length === 1 ? group[0].row : asMixed(joined(group), mainTaskOf(group)).row,
  );
}

const isGlance = ({ row, sec }: Piece) => row.source === 'inferred' && sec > 0 && sec < GLANCE_SEC;

/**
 * Folds the shortest rows into the nearest of the same task, else into "Mixed", until there are no more than `limit`
 * and none is shorter than `atLeastSec`. The first row and the last one stay, so that the day keeps its hours. Takes
 * the rows by start.
 */
export function foldShortest(
  rows: readonly BlockSource[],
  { limit, atLeastSec = 0 }: { limit: number; atLeastSec?: number },
): BlockSource[] {
  const pieces = rows.map(pieceOf).filter(({ sec }) => sec > 0);
  const ends = new Set([pieces[0], highestBy(pieces, ({ endMs }) => endMs)]);
  const replace = (old: Piece, piece: Piece) => {
    pieces[pieces.indexOf(old)] = piece;
    if (ends.delete(old)) ends.add(piece);
  };
  for (;;) {
    const mixed = pieces.filter(({ row }) => isMixed(row) && row.title === MIXED_POOL_TITLE);
    const shortest = highestBy(
      pieces.filter((piece) => !ends.has(piece) && (mixed.length !== 1 || piece !== mixed[0])),
      ({ sec }) => -sec,
    );
    if (!shortest || (pieces.length <= limit && shortest.sec >= atLeastSec))
      return pieces.map(({ row }) => row);
    const nearestOf = (candidates: readonly Piece[]) =>
      highestBy(
        candidates.filter((piece) => piece !== shortest),
        ({ startMs, endMs }) => -Math.max(0, shortest.startMs - endMs, startMs - shortest.endMs),
      );
    const target =
      nearestOf(pieces.filter(({ row }) => row.title === shortest.row.title)) ?? nearestOf(mixed);
    if (target) {
      const areNeighbours = Math.abs(pieces.indexOf(target) - pieces.indexOf(shortest)) === 1;
      replace(target, joined([target, shortest], areNeighbours ? [target, shortest] : [target]));
      pieces.splice(pieces.indexOf(shortest), 1);
    } else replace(shortest, asMixed(joined([shortest])));
  }
}

/** The first row with the time of all, from the start to the end of those in `extent`. */
function joined(pieces: readonly Piece[], extent = pieces): Piece {
  const [{ row }] = pieces;
  const sec = Math.round(sumOf(pieces, (piece) => piece.sec));
  const startMs = Math.min(...extent.map((piece) => piece.startMs));
  const endMs = Math.max(...extent.map((piece) => piece.endMs));
  const [start, end] = [startMs, endMs].map((ms) => new Date(ms).toISOString());
  const folded: FoldedRow = {
    ...row,
    occurred_at: start,
    duration_minutes: Math.round(sec / 60),
    active_seconds: sec,
    inference_window: `[${start},${end})`,
    surfaces: [...new Set(pieces.flatMap((piece) => surfacesOf(piece.row)))],
    settled: pieces.some((piece) => piece.row.settled === 0) ? 0 : 1,
    foldedIds: pieces.flatMap((piece) => idsOf(piece.row)),
  };
  return { row: folded, startMs, endMs, sec };
}

function mainTaskOf(pieces: readonly Piece[]): string {
  const [[title, sec]] = rankedTotals(
    pieces,
    ({ row }) => row.title,
    (piece) => piece.sec,
  );
  return sec * 2 > sumOf(pieces, (piece) => piece.sec) ? title : MIXED_POOL_TITLE;
}

const asMixed = (piece: Piece, title = MIXED_POOL_TITLE): Piece => {
  const row: FoldedRow = {
    ...(piece.row as FoldedRow),
    title,
    description: null,
    activity: null,
    isMixed: true,
  };
  return { ...piece, row };
};
