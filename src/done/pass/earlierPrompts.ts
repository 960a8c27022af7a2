import { groupBy, highestBy } from '@workmosaic/shared';
import type { Prompt } from './agentPrompts.ts';
import type { Push } from './pushes.ts';
import type { DoneBlock } from './threadText.ts';

/** What coding agents were asked on the days before one, of which something may have been pushed only on that one. */
export interface DaysBefore {
  prompts: readonly Prompt[];
  /** The thread of each visit, by the span's id. */
  threadOf: ReadonlyMap<string, string>;
  blocks: readonly DoneBlock[];
  /** All repositories to which the person has ever pushed, as `PushRow` has them. */
  repositories: readonly string[];
}

/** What was asked in one thread. */
export interface EarlierPrompts {
  /** Oldest first. */
  prompts: readonly Prompt[];
  /** The thread's blocks on the last day on which it has any. */
  blocks: readonly DoneBlock[];
  /** The ids of the pushes that may have come of it. */
  pushes: ReadonlySet<string>;
}

const nameOf = (repository: string): string =>
  repository.slice(repository.lastIndexOf('/') + 1).toLowerCase();

/**
 * What was asked in each thread of which a push may have come. First come the threads that were asked in a folder with
 * the name of its repository, and among equals the one that was asked last.
 *
 * A clone, a worktree or a folder inside a repository may have any name, and not every agent tells its folder. So only
 * another repository, or a folder with the name of one, says that something was asked elsewhere.
 */
export function earlierPrompts(
  before: DaysBefore | undefined,
  pushes: readonly Push[],
): Map<string, EarlierPrompts> {
  const known = new Set(before?.repositories.map(nameOf));
  const [there, unknown]: [string, EarlierPrompts][][] = [[], []];
  const newestFirst = before?.prompts.toSorted((a, b) => b.t - a.t) ?? [];
  for (const [thread, asked] of groupBy(newestFirst, ({ span }) => before?.threadOf.get(span.span_id))) {
    const folders = asked.map(({ folder }) => folder.toLowerCase());
    const isAskedIn = ({ item }: Push) =>
      folders.some((folder) => nameOf(folder) === nameOf(String(item.repo)));
    const isElsewhere = (folder: string) => folder.startsWith('/') || known.has(folder);
    const possible = pushes.filter((push) => isAskedIn(push) || !folders.every(isElsewhere));
    if (thread === undefined || possible.length === 0) continue;
    const blocks = before?.blocks.filter(({ session_id }) => session_id === thread) ?? [];
    const lastDay = highestBy(blocks, ({ occurred_at }) => Date.parse(occurred_at))?.local_date;
    (pushes.some(isAskedIn) ? there : unknown).push([
      thread,
      {
        prompts: asked.toReversed(),
        blocks: blocks.filter(({ local_date }) => local_date === lastDay),
        pushes: new Set(possible.map(({ id }) => id)),
      },
    ]);
  }
  return new Map([...there, ...unknown]);
}
