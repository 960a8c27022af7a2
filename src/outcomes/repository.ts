import { join } from 'node:path';
import { listFolder, readFoundFile } from './foundFiles.ts';
import type { Commit } from './outcomeRecord.ts';
import { collectLocalShas, type PushEvent, pushEvents, ZERO_SHA } from './reflog.ts';
import { SCAN_DEFAULTS } from './scanDefaults.ts';

const LOG_FORMAT = '--format=%H%x1f%s%x1f%at';
const SEPARATOR = '\x1f';

/**
 * The commits made in any working copy of the repository. A HEAD reflog is never pushed or fetched, so it tells
 * this where the author's address can't: without a configured one, a person commits under many.
 */
export async function machineLocalShas(commonDir: string): Promise<Set<string>> {
  const worktrees = (await listFolder(join(commonDir, 'worktrees'))) ?? [];
  const shas = new Set<string>();
  for (const gitDir of [commonDir, ...worktrees.map(({ name }) => join(commonDir, 'worktrees', name))]) {
    collectLocalShas(await readFoundFile(join(gitDir, 'logs', 'HEAD')), shas);
  }
  return shas;
}

/** A branch with slashes in its name lies in folders. */
export async function pushesByBranch(
  commonDir: string,
  remote = 'origin',
): Promise<Map<string, PushEvent[]>> {
  const pushes = new Map<string, PushEvent[]>();
  async function read(dir: string, prefix: string): Promise<void> {
    for (const entry of (await listFolder(dir)) ?? []) {
      const [path, branch] = [join(dir, entry.name), prefix + entry.name];
      if (entry.isDirectory()) await read(path, `${branch}/`);
      // "HEAD" only points at the default branch.
      if (!entry.isFile() || branch === 'HEAD') continue;
      const events = pushEvents(await readFoundFile(path));
      if (events.length > 0) pushes.set(branch, events);
    }
  }
  await read(join(commonDir, 'logs', 'refs', 'remotes', remote), '');
  return pushes;
}

/** The commits made here that a push carried, newest first. */
export async function resolvePushCommits(
  git: (args: readonly string[]) => Promise<string | null>,
  { old, next }: Pick<PushEvent, 'old' | 'next'>,
  localShas: ReadonlySet<string>,
  wasPushedBefore: (sha: string) => boolean,
): Promise<Commit[]> {
  const createsBranch = old === ZERO_SHA;
  const range = createsBranch
    ? [`--max-count=${SCAN_DEFAULTS.FIRST_PUSH_COMMIT_CAP}`, next]
    : [`${old}..${next}`];
  const commits: Commit[] = [];
  for (const line of ((await git(['log', LOG_FORMAT, ...range])) ?? '').split('\n')) {
    const [sha, ...rest] = line.split(SEPARATOR);
    const seconds = Number(rest.pop());
    // From here down they belong to whatever the branch was cut from. Its own head always counts.
    const isBase = createsBranch && (!localShas.has(sha) || wasPushedBefore(sha));
    if (localShas.has(sha) && (!isBase || sha === next)) {
      commits.push({ sha, subject: rest.join(' '), authored_at: seconds * 1000 });
    }
    if (isBase) break;
  }
  return commits;
}
