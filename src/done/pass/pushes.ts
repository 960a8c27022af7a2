import type { ZoneClock } from '@workmosaic/shared';
import { groupBy, highestBy } from '@workmosaic/shared';
import { commitUrlOf, type EvidenceItem } from '../../stats/index.ts';
import { parseJson } from '../../storage/index.ts';
import { scrub, scrubPath } from '../../taskInference/index.ts';

/** A push as the store of work outcomes keeps it. */
export interface PushRow {
  /** Provider, owner and name. */
  repo: string;
  ref: string;
  head: string;
  /** A list, or its JSON text. */
  commits: unknown;
  pushed_at: number;
}

/** Belongs to no thread: agents push for several at once, so each cites its own. */
export interface Push {
  id: string;
  t: number;
  item: EvidenceItem;
}

/** A thread whose answer cites pushes. */
export interface Claim {
  thread: string;
  /** When the person wrote to the agent. */
  prompts: readonly number[];
  cited: ReadonlySet<string>;
}

export const isPushId = (id: string): boolean => id.startsWith('P');

/** One commit that went to several branches is one push. A row's texts may be from before they were scrubbed. */
export function buildPushes(rows: readonly PushRow[], clock: ZoneClock): Push[] {
  return [...groupBy(rows, ({ repo, head }) => `${head} ${repo}`).values()].map((group, index) => {
    const [first] = group;
    const t = Math.min(...group.map((row) => row.pushed_at));
    const repo = first.repo.split('/').slice(1).join('/');
    const refs = [...new Set(group.map((row) => scrubPath(row.ref)))].join(', ');
    const text = `${repo} (${refs}): ${quotedSubjects(first).join('; ')}`;
    const item = {
      time: clock.time24(t),
      kind: 'push',
      text,
      repo,
      url: commitUrlOf(first.repo, first.head),
    };
    return { id: `P${index + 1}`, t, item };
  });
}

function quotedSubjects({ commits }: PushRow): string[] {
  const list = Array.isArray(commits) ? commits : parseJson(commits);
  return Array.isArray(list)
    ? list.flatMap((commit) => (commit?.subject ? `"${scrub(commit.subject)}"` : []))
    : [];
}

/**
 * A push that several threads claim stays with the one that was prompted last before it. Answers the threads that
 * lost one, each with the pushes that it kept.
 */
export function pushReruns(claims: readonly Claim[], pushes: readonly Push[]): Map<string, Set<string>> {
  const kept = new Map<string, Set<string>>();
  for (const { id, t } of pushes) {
    const claimants = claims.filter(({ cited }) => cited.has(id));
    const keeper = highestBy(claimants, ({ prompts }) =>
      Math.max(...prompts.filter((prompt) => prompt <= t)),
    );
    for (const { thread, cited } of claimants.filter((claim) => claim !== keeper)) {
      if (!kept.has(thread)) kept.set(thread, new Set(cited));
      kept.get(thread)?.delete(id);
    }
  }
  return kept;
}
