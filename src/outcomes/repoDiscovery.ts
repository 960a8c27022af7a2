import type { Dirent, Stats } from 'node:fs';
import { lstat } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { byText } from '../utils/byText.ts';
import { type Clock, systemClock } from '../utils/timers.ts';
import { TIMED_OUT, within } from '../utils/within.ts';
import { followLinks, leadsAway, listFolder, readFoundFile } from './foundFiles.ts';

export const DISCOVERY_DEFAULTS = Object.freeze({
  MAX_DEPTH: 7,
  /** Deeper than this, a drive holds game and media libraries, not repositories. */
  DRIVE_DEPTH: 3,
  BUDGET_MS: 8000,
  MAX_ROOTS: 200,
});

/** Folders that are never entered: dependencies, caches, media libraries, and the system's own. */
const PRUNE: ReadonlySet<string> = new Set([
  ...['node_modules', '.git', 'Library', '.Trash', 'Applications', 'Pictures', 'Movies', 'Music', '.cache'],
  ...['.npm', '.yarn', '.pnpm-store', '.gradle', '.m2', '.rustup', '.nvm', '.bun', 'venv', '.venv', 'env'],
  ...['__pycache__', '.mypy_cache', '.pytest_cache', 'vendor', 'Pods', '.next', '.nuxt', '.turbo'],
  ...['.parcel-cache', 'DerivedData', '.docker', '.terraform', 'AppData'],
]);

/** Folders that are skipped at the root of a drive. "Users" too, as the person's home folder is a root of its own. */
const DRIVE_ROOT_SKIP: ReadonlySet<string> = new Set([
  ...['Windows', 'Program Files', 'Program Files (x86)', 'ProgramData', 'Users', '$Recycle.Bin'],
  ...['System Volume Information', 'Recovery', 'PerfLogs', 'WindowsApps', 'WpSystem'],
]);

/**
 * How many folders are listed at once, because one at a time takes too long on a busy machine. Folders directly under a
 * root are still listed singly: some are mounts or guarded, and may each block a thread of the file system forever.
 */
const LISTED_AHEAD = 16;

type Listing = ReturnType<typeof listFolder>;

export interface ScanRoot {
  dir: string;
  maxDepth?: number;
  /** The root of a Windows drive. */
  drive?: boolean;
}

/** A folder of a walk, by the names that lead to it from its root. */
export interface WalkPosition {
  root: string;
  names: readonly string[];
}

export interface DiscoveryStats {
  /** Folders listed. */
  visited: number;
  /** `.git` entries that led to a git folder. Each worktree of a repository counts. */
  found: number;
  worktreeFiles: number;
  depthCapped: boolean;
  budgetExhausted: boolean;
  rootCapped: boolean;
  complete: boolean;
}

export interface Discovery {
  /** The git folder of each repository, sorted. Its worktrees share it. */
  gitDirs: string[];
  stats: DiscoveryStats;
  /** The first folder that wasn't reached. Null when the walk came to its end. */
  stoppedAt: WalkPosition | null;
}

export interface DiscoveryOptions {
  roots: readonly ScanRoot[];
  /** Where an earlier walk stopped. What lies before it is passed over. */
  startAt?: WalkPosition | null;
  maxDepth?: number;
  budgetMs?: number;
  maxRoots?: number;
  clock?: Clock;
}

/**
 * The git folder that the `.git` file of a linked worktree or a submodule names. Null where there is none, or where it
 * would lie on another computer.
 */
export async function resolveGitFile(path: string): Promise<string | null> {
  const target = /^[ \t]*gitdir:[ \t]*(\S.*)$/m.exec(await readFoundFile(path))?.[1].trimEnd();
  return target && !leadsAway(target, dirname(path)) ? resolve(dirname(path), target) : null;
}

/** The folder with the reflogs of the main working copy and of all its linked worktrees. */
export async function resolveCommonDir(gitDir: string): Promise<string | null> {
  const target = (await readFoundFile(join(gitDir, 'commondir'))).trim();
  return leadsAway(target, gitDir) ? null : resolve(gitDir, target);
}

async function kindBehindLinks(path: string): Promise<Stats | null> {
  const real = await followLinks(path);
  return real === null ? null : lstat(real).catch(() => null);
}

/** Finds the repositories below the roots. It follows no link to a folder, which rules out loops and stray mounts. */
export async function discoverGitDirs({
  roots,
  startAt = null,
  maxDepth = DISCOVERY_DEFAULTS.MAX_DEPTH,
  budgetMs = DISCOVERY_DEFAULTS.BUDGET_MS,
  maxRoots = DISCOVERY_DEFAULTS.MAX_ROOTS,
  clock = systemClock,
}: DiscoveryOptions): Promise<Discovery> {
  const deadline = clock.now() + budgetMs;
  const commonDirs = new Set<string>();
  const counts = { visited: 0, found: 0, worktreeFiles: 0 };
  const limits = { depthCapped: false, budgetExhausted: false, rootCapped: false };
  let listed: WalkPosition | null = null;
  let stoppedAt: WalkPosition | null = null;

  async function addRepository(path: string, entry: Dirent): Promise<void> {
    const kind = entry.isDirectory() || entry.isFile() ? entry : await kindBehindLinks(path);
    if (!kind) return;
    if (kind.isFile()) counts.worktreeFiles++;
    const gitDir = kind.isDirectory() ? path : kind.isFile() && (await resolveGitFile(path));
    const commonDir = gitDir && (await resolveCommonDir(gitDir));
    if (!commonDir) return;
    commonDirs.add(commonDir);
    counts.found++;
  }

  function meetsLimit(depth: number, root: ScanRoot): boolean {
    if (depth > (root.maxDepth ?? maxDepth)) limits.depthCapped = true;
    else if (commonDirs.size >= maxRoots) limits.rootCapped = true;
    else if (limits.budgetExhausted || clock.now() > deadline) limits.budgetExhausted = true;
    else return false;
    return true;
  }

  /** `skipTo` leads to the folder at which the walk begins. What is above that folder was looked at before. */
  async function visit(
    root: ScanRoot,
    names: readonly string[],
    skipTo: readonly string[],
    listing?: Listing,
  ): Promise<void> {
    const dir = join(root.dir, ...names);
    const isBeyond = meetsLimit(names.length, root);
    if (limits.rootCapped || limits.budgetExhausted) stoppedAt ??= { root: root.dir, names };
    if (isBeyond) return;
    listed = { root: root.dir, names };
    const entries = await (listing ?? listFolder(dir));
    if (!entries) return;
    counts.visited++;
    const git = entries.find(({ name }) => name === '.git');
    if (git && skipTo.length === 0) await addRepository(join(dir, git.name), git);
    // The search goes on inside a working tree, because coding agents keep linked worktrees there.
    const folders = entries
      .filter((entry) => entry.isDirectory() && !PRUNE.has(entry.name))
      .map(({ name }) => name)
      .filter((name) => !(root.drive && names.length === 0 && DRIVE_ROOT_SKIP.has(name)))
      .filter((name) => skipTo.length === 0 || name >= skipTo[0])
      .sort(byText);
    for (let at = 0; at < folders.length; at += LISTED_AHEAD) {
      const batch = folders.slice(at, at + LISTED_AHEAD);
      const listings =
        names.length > 0 && !meetsLimit(names.length + 1, root)
          ? batch.map((name) => listFolder(join(dir, name)))
          : [];
      for (const [index, name] of batch.entries()) {
        await visit(root, [...names, name], name === skipTo[0] ? skipTo.slice(1) : [], listings[index]);
      }
    }
  }

  async function walk(): Promise<void> {
    const first = roots.findIndex(({ dir }) => dir === startAt?.root);
    for (const [index, root] of roots.entries()) {
      if (root.dir && index >= first) await visit(root, [], index === first ? startAt!.names : []);
    }
  }

  // A listing may never return: a dead mount, or the system waiting for the person's permission.
  if ((await within(budgetMs, walk(), clock)) === TIMED_OUT) {
    limits.budgetExhausted = true;
    stoppedAt ??= listed && isSame(listed, startAt) ? justAfter(listed) : listed;
  }
  const complete = !limits.budgetExhausted && !limits.rootCapped;
  return { gitDirs: [...commonDirs].sort(byText), stats: { ...counts, ...limits, complete }, stoppedAt };
}

const isSame = (a: WalkPosition, b: WalkPosition | null): boolean =>
  a.root === b?.root && a.names.join('/') === b.names.join('/');

/** The position behind a folder whose listing has held up two walks. No name sorts between the two. */
const justAfter = ({ root, names }: WalkPosition): WalkPosition => ({
  root,
  names: names.map((name, index) => (index === names.length - 1 ? `${name}\0` : name)),
});
