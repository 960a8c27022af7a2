import { ONE_HOUR_MS, shownTitle } from '@workmosaic/shared';
import type { AnswerOf } from '../../src/bridge/channels.ts';
import type { DayPlayer } from '../player/dayPlayer.ts';
import type { TimelineEntry } from '../player/timeline.ts';
import { timeOfDay } from '../player/timeOfDay.ts';
import type { Script } from './script.ts';

/** A task that the person gave another name, and nothing of it kept the old one on that day. */
export interface Rename {
  atMs: number;
  from: string;
}

const TODAY = { fromDate: '$today', toDate: '$today' };
/** After such an absence, work is named anew. */
const FORGOTTEN_MS = 6 * ONE_HOUR_MS;

/**
 * Renames today's first stretch that holds the task, as its block on the page would. `finalTitles` reads the titles of
 * all final rows, by id. Takes no time, for the same moments have to come when this is played again.
 */
export async function renameTask(
  player: DayPlayer,
  finalTitles: () => ReadonlyMap<string, string>,
  { from, to }: { from: string; to: string },
): Promise<{ problem?: string; rename?: Rename }> {
  const { days, edits } = (await player.ask('tasks:runsForRange', TODAY)) as AnswerOf<'tasks:runsForRange'>;
  const todaysIds = Object.values(days).flatMap((runs) => runs.flatMap(({ rowIds }) => rowIds));
  const ofTask = () => {
    const titles = finalTitles();
    return todaysIds.filter((id) => shownTitle(titles.get(id) ?? '') === from);
  };
  const [first] = ofTask();
  if (first === undefined) return {};
  const [[localDate, groups] = ['', []]] = Object.entries(edits);
  const index = groups.findIndex(({ rowIds }) => rowIds.includes(first));
  if (index < 0) await player.ask('tasks:rename', { ids: [first], title: to });
  else await player.ask('tasks:renameGroup', { localDate, index, name: to, task: from });
  const left = ofTask();
  const renamed = index < 0 ? [first] : groups[index].rowIds;
  if (left.some((id) => renamed.includes(id))) return { problem: `renamed in part: ${from}` };
  return left.length === 0 ? { rename: { atMs: player.clock.now(), from } } : {};
}

/** The rows that began after their task was renamed, and have the old name all the same. */
export function oldNames(
  { stretches }: Script,
  renames: readonly Rename[],
  timeline: readonly TimelineEntry[],
): string[] {
  return renames.flatMap(({ atMs, from }) => {
    const account = stretches.find(({ toMs }) => toMs > atMs)?.account;
    const row = timeline.find(({ title, start, account: owner }) => {
      const sinceMs = Date.parse(start) - atMs;
      return owner === account && shownTitle(title) === from && sinceMs >= 0 && sinceMs < FORGOTTEN_MS;
    });
    return row
      ? `old name: ${from}, renamed at ${timeOfDay(atMs)}, is back at ${row.start.slice(11, 19)}`
      : [];
  });
}

/** With the names that the program gave. */
export const withoutRenames = (timeline: readonly TimelineEntry[]): TimelineEntry[] =>
  timeline.map((entry) => ({ ...entry, title: entry.title.replace(/ zq\d+qz$/, '') }));
