import type { Dirent } from 'node:fs';
import { stat } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { byText } from '../utils/byText.ts';
import { type Clock, systemClock } from '../utils/timers.ts';
import { TIMED_OUT, within } from '../utils/within.ts';
import { listFolder, readFoundFile } from './foundFiles.ts';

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
}

export interface DiscoveryOptions {
  roots: readonly ScanRoot[];
  maxDepth?: number;
  budgetMs?: number;
  maxRoots?: number;
  clock?: Clock;
}

/** The git folder that the `.git` file of a linked worktree or a submodule names. */
export async function resolveGitFile(path: string): Promise<string | null> {
  const target = /^[ \t]*gitdir:[ \t]*(\S.*)$/m.exec(await readFoundFile(path))?.[1];
  return target ? resolve(dirname(path), target.trimEnd()) : null;
}

/** The folder with the reflogs of the main working copy and of all its linked worktrees. */
export async function resolveCommonDir(gitDir: string): Promise<string> {
  return resolve(gitDir, (await readFoundFile(join(gitDir, 'commondir'))).trim());
}

/** Finds the repositories below the roots. It follows no link to a folder, which rules out loops and stray mounts. */
export async function discoverGitDirs({
  roots,
  maxDepth = DISCOVERY_DEFAULTS.MAX_DEPTH,
  budgetMs = DISCOVERY_DEFAULTS.BUDGET_MS,
  maxRoots = DISCOVERY_DEFAULTS.MAX_ROOTS,
  clock = systemClock,
}: DiscoveryOptions): Promise<Discovery> {
  const deadline = clock.now() + budgetMs;
  const commonDirs = new Set<string>();
  const counts = { visited: 0, found: 0, worktreeFiles: 0 };
  const limits = { depthCapped: false, budgetExhausted: false, rootCapped: false };

  async function addRepository(path: string, entry: Dirent): Promise<void> {
    const kind = entry.isDirectory() || entry.isFile() ? entry : await stat(path).catch(() => null);
    if (kind?.isFile()) counts.worktreeFiles++;
    const gitDir = kind?.isDirectory() ? path : kind?.isFile() && (await resolveGitFile(path));
    if (!gitDir) return;
    commonDirs.add(await resolveCommonDir(gitDir));
    counts.found++;
  }

  function meetsLimit(depth: number, root: ScanRoot): boolean {
    if (depth > (root.maxDepth ?? maxDepth)) limits.depthCapped = true;
    else if (commonDirs.size >= maxRoots) limits.rootCapped = true;
    else if (limits.budgetExhausted || clock.now() > deadline) limits.budgetExhausted = true;
    else return false;
    return true;
  }

  async function visit(dir: string, depth: number, root: ScanRoot, listing?: Listing): Promise<void> {
    const entries = meetsLimit(depth, root) ? null : await (listing ?? listFolder(dir));
    if (!entries) return;
    counts.visited++;
    const git = entries.find(({ name }) => name === '.git');
    if (git) await addRepository(join(dir, git.name), git);
    // The search goes on inside a working tree, because coding agents keep linked worktrees there.
    const folders = entries
      .filter((entry) => entry.isDirectory() && !PRUNE.has(entry.name))
      .filter(({ name }) => !(root.drive && depth === 0 && DRIVE_ROOT_SKIP.has(name)))
      .map(({ name }) => join(dir, name));
    for (let at = 0; at < folders.length; at += LISTED_AHEAD) {
      const batch = folders.slice(at, at + LISTED_AHEAD);
      const listings = depth > 0 && !meetsLimit(depth + 1, root) ? batch.map(listFolder) : [];
      for (const [index, folder] of batch.entries()) await visit(folder, depth + 1, root, listings[index]);
    }
  }

  async function walk(): Promise<void> {
    for (const root of roots) if (root.dir) await visit(root.dir, 0, root);
  }

  // A listing may never return: a dead mount, or the system waiting for the person's permission.
  if ((await within(budgetMs, walk(), clock)) === TIMED_OUT) limits.budgetExhausted = true;
  const complete = !limits.budgetExhausted && !limits.rootCapped;
  return { gitDirs: [...commonDirs].sort(byText), stats: { ...counts, ...limits, complete } };
}
