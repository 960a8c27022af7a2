import { TIMED_OUT } from '../utils/within.ts';
import { type AskGit, GitUnanswered, hasShortForms, originOf, type RunGit, writtenOut } from './git.ts';
import type { KnownRepositories } from './knownRepositories.ts';
import { parseRemoteUrl, type Remote } from './remoteUrl.ts';
import { type IsStored, type Reflogs, readReflogs, staysOnThisComputer } from './repository.ts';
import { SCAN_DEFAULTS } from './scanDefaults.ts';

/**
 * One time-out may come from a huge push. After this many in a row, git seems to hang and the repository is left. Asked
 * for the second time, it has had its chance with the first.
 */
const MOST_TIME_OUTS_IN_A_ROW = { first: 2, second: 1 };

/** The reflogs of a scan's repositories stay in memory up to this size in all. Others are read again when needed. */
const KEPT_REFLOG_BYTES = 16 * 1024 * 1024;

/** What the repositories of one scan have in common. */
export interface ScanMemory {
  known: KnownRepositories;
  isStored: IsStored;
  /** The size of the reflogs that are kept. */
  reflogBytes: number;
  /** Asked once, as each start of git may take seconds. */
  hasShortForms?: Promise<boolean>;
}

/** A repository during one scan. Each thing about it is found out when it is first needed. */
export class ScannedRepository {
  readonly gitDir: string;
  readonly #runGit: RunGit;
  readonly #memory: ScanMemory;
  #reflogs: Reflogs | null = null;
  #remote: Promise<Remote | null> | null = null;
  #timeOuts = 0;
  #time: 'first' | 'second' = 'first';

  constructor(gitDir: string, runGit: RunGit, memory: ScanMemory) {
    this.gitDir = gitDir;
    this.#runGit = runGit;
    this.#memory = memory;
  }

  /** Null when they are larger than any person's. Fails with `GitUnanswered` while something else holds one of them. */
  async reflogs(): Promise<Reflogs | null> {
    if (this.#reflogs) return this.#reflogs;
    const reflogs = await this.#read((gitDir) => readReflogs(gitDir, this.#memory.isStored));
    if (reflogs) this.#memory.known.addForgotten(this.gitDir, reflogs.madeHere);
    if (reflogs && this.#memory.reflogBytes + reflogs.bytesRead <= KEPT_REFLOG_BYTES) {
      this.#memory.reflogBytes += reflogs.bytesRead;
      this.#reflogs = reflogs;
    }
    return reflogs;
  }

  /** Has git get more time from now on, for what it left unanswered. */
  askAgain(): void {
    if (this.#time === 'second') return;
    this.#time = 'second';
    this.#timeOuts = 0;
  }

  /** Fails with `GitUnanswered`, and then at once when git seems to hang here. */
  readonly ask: AskGit = async (...args) => {
    if (this.#timeOuts >= MOST_TIME_OUTS_IN_A_ROW[this.#time]) throw new GitUnanswered();
    const { GIT_TIMEOUT_MS, GIT_SECOND_TIMEOUT_MS } = SCAN_DEFAULTS;
    const timeoutMs = this.#time === 'first' ? GIT_TIMEOUT_MS : GIT_SECOND_TIMEOUT_MS;
    const { output, hasEnded } = await this.#runGit(this.gitDir, args, timeoutMs);
    this.#timeOuts = hasEnded ? 0 : this.#timeOuts + 1;
    if (!hasEnded) throw new GitUnanswered();
    return output;
  };

  /** Null when its "origin" names no project, and when git may not look into this repository. */
  remote(): Promise<Remote | null> {
    this.#remote ??= this.#findRemote().catch((error) => {
      this.#remote = null;
      throw error;
    });
    return this.#remote;
  }

  async #read<Answer>(read: (gitDir: string) => Promise<Answer>): Promise<Answer> {
    const { known } = this.#memory;
    const answer = await known
      .ask(this.gitDir, () => read(this.gitDir), SCAN_DEFAULTS.READING_TIMEOUT_MS)
      .catch(() => TIMED_OUT);
    if (answer === TIMED_OUT) throw new GitUnanswered();
    return answer as Answer;
  }

  async #findRemote(): Promise<Remote | null> {
    if (!(await this.#read(staysOnThisComputer))) return null;
    const url = await originOf(this.ask, this.gitDir);
    if (!url) return null;
    this.#memory.hasShortForms ??= hasShortForms(this.ask).catch(() => true);
    return parseRemoteUrl((await this.#memory.hasShortForms) ? await writtenOut(this.ask, url) : url);
  }
}
