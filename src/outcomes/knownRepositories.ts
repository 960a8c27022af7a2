import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import { ONE_DAY_MS } from '@workmosaic/shared';
import type { Clock } from '../utils/timers.ts';
import { TIMED_OUT, within } from '../utils/within.ts';
import { followLinks, listFolder } from './foundFiles.ts';
import { worktreesOf } from './repository.ts';
import { SCAN_DEFAULTS } from './scanDefaults.ts';

/** For a look at what was looked at minutes ago. A disk that takes longer is off, or far away. */
const ANSWER_MS = 2000;
/** How long a commit may wait for its push. */
const REMEMBERED_MS = 14 * ONE_DAY_MS;

interface Known {
  disk: number | undefined;
  paths: readonly string[];
  /** When those were last written, as one text. Null while the repository has yet to be read. */
  times: string | null;
  /** The latest commits made here, with their times. */
  madeHere: ReadonlyMap<string, number>;
}

const UNREAD: Known = { disk: undefined, paths: [], times: null, madeHere: new Map() };

/** The repositories that were found, and whether git has noted anything in them since they were read. */
export class KnownRepositories {
  readonly #clock: Clock;
  readonly #known = new Map<string, Known>();
  /** Each owes an answer, and holds up a thread of the file system until then. It is asked nothing more. */
  readonly #silentDisks = new Set<number | undefined>();

  constructor(clock: Clock) {
    this.#clock = clock;
  }

  get all(): string[] {
    return [...this.#known.keys()];
  }

  /** Has the next look read it, whether or not it changes. */
  readAgain(gitDir: string): void {
    this.#known.set(gitDir, { ...(this.#known.get(gitDir) ?? UNREAD), times: null });
  }

  /** Called before a repository is read, so that no later change is missed. False when its disk doesn't answer. */
  async beginReading(gitDir: string): Promise<boolean> {
    const state = await this.ask(
      gitDir,
      async () => {
        const status = await lstat(gitDir).catch(() => null);
        const paths = await pathsOf(gitDir);
        return { disk: status?.dev, paths, times: await timesOf(paths) };
      },
      SCAN_DEFAULTS.READING_TIMEOUT_MS,
    );
    if (state === TIMED_OUT) return false;
    this.#known.set(gitDir, { ...(this.#known.get(gitDir) ?? UNREAD), ...state });
    return true;
  }

  /** Adds the commits of the last days that were made here, though their worktree and their branch are gone. */
  addForgotten(gitDir: string, madeHere: Map<string, number>): void {
    const known = this.#known.get(gitDir) ?? UNREAD;
    for (const [sha, ts] of known.madeHere) madeHere.set(sha, ts);
    const since = this.#clock.now() - REMEMBERED_MS;
    const latest = new Map([...madeHere].filter(([, ts]) => ts > since));
    this.#known.set(gitDir, { ...known, madeHere: latest });
  }

  async changed(): Promise<string[]> {
    const changed: string[] = [];
    for (const [gitDir, { disk, paths, times }] of this.#known) {
      const now = times === null ? null : await this.ask(gitDir, () => timesOf(paths));
      const isSilent = now === TIMED_OUT || this.#silentDisks.has(disk);
      if (!isSilent && (times === null || now !== times)) changed.push(gitDir);
    }
    return changed;
  }

  /** Has files of a repository read, unless its disk owes an answer. */
  async ask<Answer>(
    gitDir: string,
    question: () => Promise<Answer>,
    limitMs = ANSWER_MS,
  ): Promise<Answer | typeof TIMED_OUT> {
    const disk = this.#known.get(gitDir)?.disk;
    if (this.#silentDisks.has(disk)) return TIMED_OUT;
    const asked = question();
    const answer: Answer | typeof TIMED_OUT = await within<Promise<Answer>>(limitMs, asked, this.#clock);
    if (answer === TIMED_OUT) {
      this.#silentDisks.add(disk);
      const answered = () => this.#silentDisks.delete(disk);
      void asked.then(answered, answered);
    }
    return answer;
  }
}

/**
 * What is written whenever git notes a commit or a push. It moves a branch by way of a new file in the branch's folder,
 * so that the few folders tell of all branches.
 */
async function pathsOf(gitDir: string): Promise<string[]> {
  const paths: (string | null)[] = [];
  async function addFolders(folder: string): Promise<void> {
    paths.push(folder);
    for (const entry of (await listFolder(folder)) ?? []) {
      if (entry.isDirectory()) await addFolders(join(folder, entry.name));
    }
  }
  const remotes = await followLinks(join(gitDir, 'refs', 'remotes'));
  if (remotes) await addFolders(remotes);
  paths.push(await followLinks(join(gitDir, 'worktrees')));
  for (const workingCopy of [gitDir, ...(await worktreesOf(gitDir))]) {
    const tables = await followLinks(join(workingCopy, 'reftable'));
    const hasTables = tables && (await listFolder(tables));
    paths.push(hasTables ? tables : await followLinks(join(workingCopy, 'logs', 'HEAD')));
  }
  return paths.filter((path) => path !== null);
}

/** The first path is looked at alone: a disk that doesn't answer shall hold up one thread, not all. */
async function timesOf([first, ...others]: readonly string[]): Promise<string> {
  return [first && (await timeOf(first)), ...(await Promise.all(others.map(timeOf)))].join();
}

const timeOf = (path: string): Promise<number | null> =>
  lstat(path).then(
    ({ mtimeMs }) => mtimeMs,
    () => null,
  );
