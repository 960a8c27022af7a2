import { join } from 'node:path';
import { messageOf, ONE_DAY_MS, ONE_HOUR_MS, ONE_MINUTE_MS } from '@workmosaic/shared';
import type { OsName, Stop, SystemTools } from '../platform/platform.ts';
import type { Span } from '../stats/index.ts';
import { hasExtractedAppText, judgeCoding } from '../taskInference/index.ts';
import { logAppError } from '../utils/appErrorsLogger.ts';
import type { Clock } from '../utils/timers.ts';
import { noProgress, runCaptureScan, type ScanStats } from './captureScan.ts';
import { findGit } from './git.ts';
import { KnownRepositories } from './knownRepositories.ts';
import { OutcomeStore } from './outcomeStore.ts';
import {
  buildSpanIndex,
  measurePush,
  OUTCOME_CONSTANTS,
  type PushTimes,
  type SpanIndex,
} from './pushBracket.ts';
import { scanRoots } from './scanRoots.ts';

/** The first pass waits: the walk costs some ten thousand calls of the file system, and the start is busy enough. */
export const CAPTURE_DEFAULTS = Object.freeze({
  FIRST_RUN_DELAY_MS: 5 * ONE_MINUTE_MS,
  INTERVAL_MS: 6 * ONE_HOUR_MS,
  /** Between two looks at the repositories that are known. Of a branch that was merged and deleted, git keeps nothing. */
  LOOK_INTERVAL_MS: 2 * ONE_MINUTE_MS,
});

/** What git works in. See `findGit`. */
const EMPTY_REPOSITORY = 'empty-repository';

/** A push this old is measured once, when it is found: no visit from before it is still to come. */
const MEASURED_DAYS = 10;

/** One pass may not get through: there can be more repositories than it takes, or git can be slow. */
const MOST_PASSES_FOR_A_DAY = 4;

interface VisitLedger {
  /** The visits since an instant. */
  readAll(sinceMs: number): readonly Span[];
  /** All of them, one after another: they are years, and never in memory together. */
  eachSpan?(): AsyncIterable<Span>;
}

export interface OutcomeCaptureOptions {
  computer: { os: OsName; home: string; tools: Pick<SystemTools, 'exists' | 'run'> };
  userDataDir: string;
  settingsManager: { getSettings(): { read_git_history?: unknown } };
  localDateOf: (instantMs: number) => string;
  getSpanStore: () => VisitLedger | null;
  /** The visit that is going on, which the ledger doesn't have yet. */
  getOpenVisit: () => Span | null;
  /** Nothing is looked at meanwhile, so that the computer can rest. */
  isPersonAway: () => boolean;
  getUserId: () => string | null;
  /** Whose account was in use at an instant. */
  userAt: (instantMs: number) => string | null;
  logger?: { log(record: { evt: string } & Record<string, unknown>): void };
  clock: Clock;
}

export type PassSummary = ScanStats & { at: number; ms: number };

/** Judges which spans are coding. The result is not stored, so that a better rule can judge old spans anew. */
export async function indexLedger(
  spans: Iterable<Span> | AsyncIterable<Span>,
  userId: string | null,
): Promise<SpanIndex> {
  const index: SpanIndex = { coding: [], unjudged: [] };
  for await (const span of spans) {
    const { coding, unjudged } = buildSpanIndex([span], userId, (one) =>
      judgeCoding(one, hasExtractedAppText),
    );
    index.coding.push(...coding);
    index.unjudged.push(...unjudged);
  }
  for (const intervals of [index.coding, index.unjudged]) intervals.sort((a, b) => a.from - b.from);
  return index;
}

/**
 * Measures pushes by the visits before them. Those of the last days are read at the first need; all others only when a
 * new push is older, as the first pass may find.
 */
function createMeasure(
  { getSpanStore, getOpenVisit }: Pick<OutcomeCaptureOptions, 'getSpanStore' | 'getOpenVisit'>,
  userId: string | null,
  nowMs: number,
) {
  const ledger = getSpanStore();
  const recentFromMs = nowMs - MEASURED_DAYS * ONE_DAY_MS;
  let fromMs = Number.POSITIVE_INFINITY;
  let index: SpanIndex = { coding: [], unjudged: [] };

  async function* visitsSince(sinceMs: number) {
    yield* (sinceMs === Number.NEGATIVE_INFINITY && ledger?.eachSpan?.()) || (ledger?.readAll(sinceMs) ?? []);
    const open = getOpenVisit();
    if (open) yield open;
  }
  async function readRecentVisits(): Promise<void> {
    if (fromMs <= recentFromMs) return;
    index = await indexLedger(visitsSince(recentFromMs - OUTCOME_CONSTANTS.MAX_LOOKBACK_SEC * 1000), userId);
    fromMs = recentFromMs;
  }
  return {
    hasVisits: () => index.coding.length + index.unjudged.length > 0,
    measure: (times: PushTimes) => (times.pushedAt < fromMs ? null : measurePush(times, index)),
    readRecentVisits,
    async readVisitsBefore(pushedAt: number): Promise<void> {
      await readRecentVisits();
      if (pushedAt >= fromMs) return;
      fromMs = Number.NEGATIVE_INFINITY;
      index = await indexLedger(visitsSince(fromMs), userId);
    },
  };
}

/** Reads pushes at regular intervals, not only when they are shown: git deletes old reflog entries for good. */
export class OutcomeCapture {
  /** Opened by the first pass with consent, so that no file exists without it. */
  store: OutcomeStore | null = null;
  lastRun: PassSummary | null = null;
  readonly #options: OutcomeCaptureOptions;
  readonly #clock: Clock;
  #timers: Stop[] = [];
  #running: Promise<PassSummary | null> | null = null;
  #looking = false;
  /** Not every repository is known: there was no consent for a search, or it hasn't got through. */
  #mustSearch = false;
  readonly #known: KnownRepositories;
  #progress = noProgress();
  /** The account that `#progress` is about. */
  #lastUserId: string | null = null;

  constructor(options: OutcomeCaptureOptions) {
    this.#options = options;
    this.#clock = options.clock;
    this.#known = new KnownRepositories(options.clock);
  }

  get consented(): boolean {
    return this.#options.settingsManager.getSettings().read_git_history === true;
  }

  start(): void {
    if (this.#timers.length > 0) return;
    const pass = async () => {
      await this.#running?.catch(() => null);
      await this.runOnce();
    };
    this.#timers = [
      this.#clock.after(CAPTURE_DEFAULTS.FIRST_RUN_DELAY_MS, pass),
      this.#clock.every(CAPTURE_DEFAULTS.INTERVAL_MS, pass),
      this.#clock.every(CAPTURE_DEFAULTS.LOOK_INTERVAL_MS, () => void this.look()),
    ];
  }

  /** Doesn't wait for a pass that is running. */
  stop(): void {
    for (const stop of this.#timers.splice(0)) stop();
  }

  /** Searches where that is due, and else reads the known repositories in which git has noted something since. */
  async look(): Promise<void> {
    const userId = this.#options.getUserId();
    if (!this.consented) {
      this.#mustSearch = true;
      this.#progress = noProgress();
    }
    if (this.#looking || this.#running || !userId || !this.consented || this.#options.isPersonAway()) return;
    this.#looking = true;
    try {
      const isSomebodyElse = userId !== this.#lastUserId;
      const changed = isSomebodyElse ? this.#known.all : await this.#known.changed();
      if (this.#mustSearch) await this.runOnce();
      else if (changed.length > 0) await this.runOnce(changed);
    } finally {
      this.#looking = false;
    }
  }

  /**
   * Searches for repositories and reads them, or reads those that are given. Null when the pass didn't run, or failed.
   * Never rejects.
   */
  async runOnce(gitDirs?: readonly string[]): Promise<PassSummary | null> {
    if (this.#running) return null;
    if (!this.consented) return this.#skip('consent');
    this.#running = this.#pass(gitDirs);
    try {
      return await this.#running;
    } catch (error) {
      console.warn('[OutcomeCapture] pass failed:', messageOf(error));
      logAppError('outcome_capture_failed', { message: messageOf(error) });
      for (const gitDir of gitDirs ?? []) this.#known.readAgain(gitDir);
      return null;
    } finally {
      this.#running = null;
      // The store stays open as long as the program runs. Without this, new rows would stay in its log all that time.
      this.store?.checkpoint();
    }
  }

  /**
   * Writes the pushes of a day that is over to the store, and those since an earlier day where one is given. Resolves to
   * whether all of them are there, whatever older ones are still to be read. The list of what got done on a day is
   * written only once, often hours before the next regular pass would find the afternoon's pushes.
   */
  async catchUpOn(day: string, fromDay = day): Promise<boolean> {
    await this.#running?.catch(() => null);
    if (this.#hasRead(fromDay, day)) return true;
    const askedAt = this.#clock.now();
    for (let passes = 0; passes < MOST_PASSES_FOR_A_DAY; passes++) {
      const run = await this.runOnce();
      if (!run) return false;
      if (run.gitUnavailable || this.#hasRead(fromDay, day, askedAt)) return true;
      if (!run.budgetExhausted && run.discovery?.complete) return false;
    }
    return false;
  }

  /** Whether all pushes of these days were seen and read, either after the last day's end or since an instant. */
  #hasRead(fromDay: string, toDay: string, sinceMs = Number.POSITIVE_INFINITY): boolean {
    const { localDateOf, getUserId } = this.#options;
    const { seenUpTo, unreadDays } = this.#progress;
    const hasSeenAll = seenUpTo >= sinceMs || localDateOf(seenUpTo) > toDay;
    if (this.#lastUserId !== getUserId() || !hasSeenAll) return false;
    return ![...unreadDays.values()].some((days) => [...days].some((day) => day >= fromDay && day <= toDay));
  }

  async #pass(gitDirs?: readonly string[]): Promise<PassSummary | null> {
    const { computer, userDataDir, localDateOf, getUserId, userAt, logger } = this.#options;
    const at = this.#clock.now();
    this.#mustSearch ||= !gitDirs;
    // One that didn't open tries again whenever it is asked, as the disk may have been full.
    this.store ??= new OutcomeStore({ userDataDir });
    await this.store.opened();
    if (!this.store.available) return this.#skip('store_degraded');
    const userId = getUserId();
    const { hasVisits, readRecentVisits, ...measuring } = createMeasure(this.#options, userId, at);
    // A search also measures again what the store has, since the visit before a push may have ended only later.
    if (!gitDirs) await readRecentVisits();
    const roots = gitDirs ? [] : await scanRoots(computer.home, computer.os, computer.tools);
    if (this.#lastUserId !== userId) this.#progress = noProgress();
    this.#lastUserId = userId;
    const { stats } = await runCaptureScan({
      roots,
      gitDirs,
      known: this.#known,
      runGit: await findGit(computer.os, computer.tools, join(userDataDir, EMPTY_REPOSITORY)),
      store: this.store,
      ...measuring,
      userId,
      wasTheirTurn: (instantMs) => userId === null || (userAt(instantMs) ?? userId) === userId,
      localDateOf,
      progress: this.#progress,
      clock: this.#clock,
    });
    if (!gitDirs) this.#mustSearch = !stats.gitUnavailable && this.#progress.seenUpTo === 0;
    this.lastRun = { at, ms: this.#clock.now() - at, ...stats };
    logger?.log({
      evt: gitDirs ? 'outcome_look' : 'outcome_capture',
      ms: this.lastRun.ms,
      repos: stats.repos,
      drives: roots.filter(({ drive }) => drive).map(({ dir }) => dir),
      pushes: stats.pushesSeen,
      units: stats.unitsBuilt,
      written: stats.written,
      measured: hasVisits(),
      partial: stats.budgetExhausted || stats.discovery?.complete === false,
    });
    return this.lastRun;
  }

  #skip(reason: 'consent' | 'store_degraded'): null {
    this.#options.logger?.log({ evt: 'outcome_capture_skipped', reason });
    return null;
  }
}
