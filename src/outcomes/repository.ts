import { join } from 'node:path';
import { scrub } from '../taskInference/index.ts';
import { listFolder, readFoundFile } from './foundFiles.ts';
import type { Commit } from './outcomeRecord.ts';
import {
  collectLocalShas,
  isPushEntry,
  type PushEvent,
  parseReflog,
  pushEvents,
  ZERO_SHA,
} from './reflog.ts';
import { SCAN_DEFAULTS } from './scanDefaults.ts';

const LOG_FORMAT = '--format=%H%x1f%s%x1f%at';
const SEPARATOR = '\x1f';
const ORIGIN = 'origin/';

/**
 * The commits made on this machine, in any working copy of the repository. They are known by the HEAD reflogs, which
 * are never pushed or fetched. Author addresses can't tell: many people commit under several.
 */
export async function machineLocalShas(commonDir: string): Promise<Set<string>> {
  const worktrees = (await listFolder(join(commonDir, 'worktrees'))) ?? [];
  const shas = new Set<string>();
  for (const gitDir of [commonDir, ...worktrees.map(({ name }) => join(commonDir, 'worktrees', name))]) {
    collectLocalShas(await readFoundFile(join(gitDir, 'logs', 'HEAD')), shas);
  }
  return shas;
}

/** The text of each remote branch's reflog, by names such as "origin/main". Slashes in a name are folders. */
export async function remoteReflogs(commonDir: string): Promise<Map<string, string>> {
  const reflogs = new Map<string, string>();
  async function read(dir: string, prefix: string): Promise<void> {
    for (const entry of (await listFolder(dir)) ?? []) {
      const [path, branch] = [join(dir, entry.name), prefix + entry.name];
      if (entry.isDirectory()) await read(path, `${branch}/`);
      if (entry.isFile()) reflogs.set(branch, await readFoundFile(path));
    }
  }
  await read(join(commonDir, 'logs', 'refs', 'remotes'), '');
  return reflogs;
}

/** The pushes to the remote "origin", by branch names such as "main". */
export function pushesByBranch(reflogs: ReadonlyMap<string, string>): Map<string, PushEvent[]> {
  const pushes = new Map<string, PushEvent[]>();
  for (const [branch, reflog] of reflogs) {
    const events = branch.startsWith(ORIGIN) ? pushEvents(reflog) : [];
    // "HEAD" only points at the default branch.
    if (branch !== `${ORIGIN}HEAD` && events.length > 0) pushes.set(branch.slice(ORIGIN.length), events);
  }
  return pushes;
}

/**
 * Returns a function that lists the commits to which all other remote branches had pointed before a moment, as far as
 * this computer knew. The newest come first.
 */
export function otherBranchHeads(
  reflogs: ReadonlyMap<string, string>,
): (branch: string, beforeMs: number) => string[] {
  const histories = [...reflogs].map(([name, reflog]) => {
    // Of other remotes only what was fetched counts: pushes to them are no outcomes, and must not hide a later one.
    const entries = parseReflog(reflog).filter(({ msg }) => name.startsWith(ORIGIN) || !isPushEntry(msg));
    return { name, entries };
  });
  return (branch, beforeMs) => {
    const heads = histories.flatMap(({ name, entries }) => {
      const earlier = name === ORIGIN + branch ? [] : entries.filter(({ ts }) => ts < beforeMs);
      // A branch's last commit contains the earlier ones, except those that a forced push replaced.
      return earlier.filter((entry) => entry === earlier.at(-1) || isPushEntry(entry.msg));
    });
    const shas = heads.sort((a, b) => b.ts - a.ts).map(({ next }) => next);
    return [...new Set(shas)].slice(0, SCAN_DEFAULTS.REMOTE_HEADS_CAP);
  };
}

/** The commits made here that a push carried, newest first. `headsBefore` lists the heads of the other branches. */
export async function resolvePushCommits(
  git: (args: readonly string[]) => Promise<string | null>,
  { old, next, ts }: Pick<PushEvent, 'old' | 'next' | 'ts'>,
  localShas: ReadonlySet<string>,
  headsBefore: (beforeMs: number) => readonly string[],
): Promise<Commit[]> {
  const log = (...range: string[]) => git(['log', LOG_FORMAT, ...range]);
  if (old !== ZERO_SHA) return commitsOf(await log(`${old}..${next}`), localShas);
  // Some heads may be missing, as git deletes old commits.
  const limits = [`--max-count=${SCAN_DEFAULTS.FIRST_PUSH_COMMIT_CAP}`, '--ignore-missing'];
  const logWithout = (heads: readonly string[]) => log(...limits, next, ...heads.map((sha) => `^${sha}`));
  // The push didn't carry the commits that the branch started from, nor those merged into it from other branches.
  const known = headsBefore(ts);
  let carried = await logWithout(known);
  // Reflog times are whole seconds. If two branches were pushed within one, the older branch counts as the first.
  const below = headsBefore(ts + 1).filter((sha) => carried?.includes(`\n${sha}`));
  if (below.length > 0) carried = await logWithout([...below, ...known]);
  // If another remote branch had all the commits already, the push still counts, with its last commit.
  return commitsOf(carried === '' ? await log('--max-count=1', next) : carried, localShas);
}

function commitsOf(output: string | null, localShas: ReadonlySet<string>): Commit[] {
  const lines = (output ?? '').split('\n').map((line) => line.split(SEPARATOR));
  return lines
    .filter(([sha]) => localShas.has(sha))
    .map(([sha, ...rest]) => {
      const seconds = Number(rest.pop());
      return { sha, subject: scrub(rest.join(' ')), authored_at: seconds * 1000 };
    });
}
