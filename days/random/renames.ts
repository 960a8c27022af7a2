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

/** Renames today's first stretch that holds the task, as its block on the page would. Answers what went wrong. */
export async function renameTask(player: DayPlayer, from: string, to: string) {
  const finalRows = async () => {
    const { days } = (await player.ask('tasks:runsForRange', TODAY)) as AnswerOf<'tasks:runsForRange'>;
    const ids = new Set(Object.values(days).flatMap((runs) => runs.flatMap(({ rowIds }) => rowIds)));
    const { taskEvents = [] } = (await player.ask('stats:getSnapshot')) as AnswerOf<'stats:getSnapshot'>;
    return taskEvents.filter(
      ({ id, settled, title }) => ids.has(id) && settled === 1 && shownTitle(title) === from,
    );
  };
  const rows = await finalRows();
  if (rows.length === 0) return null;
  const { edits } = (await player.ask('tasks:runsForRange', TODAY)) as AnswerOf<'tasks:runsForRange'>;
  const [[localDate, groups] = ['', []]] = Object.entries(edits);
  const index = groups.findIndex(({ rowIds }) => rowIds.includes(rows[0].id));
  if (index < 0) await player.ask('tasks:rename', { ids: [rows[0].id], title: to });
  else await player.ask('tasks:renameGroup', { localDate, index, name: to, task: from });
  const left = await finalRows();
  const renamedIds = index < 0 ? [rows[0].id] : groups[index].rowIds;
  const problem = left.some(({ id }) => renamedIds.includes(id)) && `renamed in part: ${from}`;
  return { problem, rename: left.length === 0 ? { atMs: player.clock.now(), from } : null };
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
