import { setImmediate as nextTurn } from 'node:timers/promises';
import { dayKeysBetween } from '@workmosaic/shared';
import { scrubPath } from '../taskInference/index.ts';
import { byText } from '../utils/byText.ts';
import { LONGEST_ABSENCE_MS } from '../utils/longestAbsence.ts';
import type { Clock } from '../utils/timers.ts';
import { GitUnanswered, type RunGit } from './git.ts';
import { KnownRepositories } from './knownRepositories.ts';
import type { Commit, Measurement, OutcomeRecord } from './outcomeRecord.ts';
import type { OutcomeStore, StoredPush } from './outcomeStore.ts';
import type { PushTimes } from './pushBracket.ts';
import type { PushEvent } from './reflog.ts';
import type { Remote } from './remoteUrl.ts';
import { type DiscoveryStats, discoverGitDirs, type ScanRoot, type WalkPosition } from './repoDiscovery.ts';
import { type IsStored, pushesByBranch, type Reflogs, resolvePushCommits } from './repository.ts';
import { SCAN_DEFAULTS } from './scanDefaults.ts';
import { ScannedRepository } from './scannedRepository.ts';

/** Each scan goes through the pushes of months. All at once they would block the program. */
const PUSHES_PER_TURN = 100;

/** If one repository has more new pushes than this, a scan takes only the newest. */
const NEW_PUSHES_CAP = 5000;

const UNMEASURED: Measurement = { observed_coding_seconds: null, unjudged_seconds: 0, bracket: null };

/** How far the scans for one person have come. Kept while the program runs. */
export interface ScanProgress {
  /** Where the next search for repositories goes on. Null when it begins anew. */
  walkFrom: WalkPosition | null;
  /** The repository whose reflogs come first, since the time didn't suffice for them. */
  startAt: string | null;
  /** When the search began that is going on. */
  roundFrom: number;
  /** All pushes up to this instant have been seen, though git may not have told yet what they carried. */
  seenUpTo: number;
  /** By repository, the recent days with pushes of which git hasn't told yet what they carried. */
  unreadDays: Map<string, Set<string>>;
  /** Pushes without any commit of this person's. */
  notMine: Set<string>;
  /** Pushes about which git gave no answer. They are tried again after all others. */
  triedInVain: Set<string>;
}

export const noProgress = (): ScanProgress => ({
  walkFrom: null,
  startAt: null,
  roundFrom: 0,
  seenUpTo: 0,
  unreadDays: new Map(),
  notMine: new Set(),
  triedInVain: new Set(),
});

export interface ScanOptions {
  /** Where repositories are searched for. */
  roots: readonly ScanRoot[];
  /** Only these repositories are read, and none is searched for. */
  gitDirs?: readonly string[];
  known?: KnownRepositories;
  /** Null where git isn't usable. */
  runGit: RunGit | null;
  store: Pick<OutcomeStore, 'upsertMany' | 'selectPushes'>;
  /** Null also for an old push whose visits haven't been read. */
  measure: (times: PushTimes) => Measurement | null;
  /** Called before a new push is measured. */
  readVisitsBefore?: (pushedAt: number) => Promise<void>;
  localDateOf: (instantMs: number) => string;
  userId: string | null;
  /** Whether this person's account was in use at an instant. Commits and pushes of other times aren't theirs. */
  wasTheirTurn: (instantMs: number) => boolean;
  /** The scan goes on from here, and notes here how far it came. */
  progress?: ScanProgress;
  budgetMs?: number;
  clock: Clock;
}

export interface ScanStats {
  repos: number;
  /** Repositories with pushes and with a commit made on this machine. */
  reposWithPushes: number;
  reposTooLarge: number;
  pushesSeen: number;
  pushesNotMine: number;
  unitsBuilt: number;
  written: number;
  unresolvedRemote: number;
  budgetExhausted: boolean;
  discovery: DiscoveryStats | null;
  gitUnavailable?: true;
}

export type OutcomeUnit = OutcomeRecord & { captured_at: number };

export interface ScanResult {
  /** The pushes that the store didn't have. */
  units: OutcomeUnit[];
  stats: ScanStats;
}

interface NewPush extends PushEvent {
  repository: ScannedRepository;
  branch: string;
  prevPushAt: number | undefined;
  /** The push's local day; empty when that isn't a recent one. */
  day: string;
  key: string;
}

interface Scan extends ScanResult {
  options: ScanOptions;
  known: KnownRepositories;
  progress: ScanProgress;
  startedAt: number;
}

const keyOf = (ref: string, head: string, pushedAt: number): string => `${ref}\0${head}\0${pushedAt}`;

/**
 * Finds the pushes in the reflogs, and has git tell what those carried that the store doesn't have. The others are only
 * measured again.
 */
export async function runCaptureScan(options: ScanOptions): Promise<ScanResult> {
  const { roots, gitDirs, runGit, clock, budgetMs = SCAN_DEFAULTS.SCAN_BUDGET_MS } = options;
  const { known = new KnownRepositories(clock), progress: earlier = noProgress() } = options;
  // How far the search has come stays as it is where there is none.
  const progress = gitDirs ? { ...earlier } : earlier;
  const startedAt = clock.now();
  const stats: ScanStats = {
    repos: 0,
    reposWithPushes: 0,
    reposTooLarge: 0,
    pushesSeen: 0,
    pushesNotMine: 0,
    unitsBuilt: 0,
    written: 0,
    unresolvedRemote: 0,
    budgetExhausted: false,
    discovery: null,
  };
  const scan: Scan = { units: [], stats, options, known, progress, startedAt };
  if (!runGit) return { units: [], stats: { ...stats, gitUnavailable: true } };

  if (!progress.walkFrom) progress.roundFrom = startedAt;
  const walk = gitDirs ? null : await discoverGitDirs({ roots, startAt: progress.walkFrom, clock });
  stats.discovery = walk?.stats ?? null;
  const stored = new Map(
    options.store
      .selectPushes(options.userId)
      .map((push) => [keyOf(push.ref, push.head, push.pushed_at), push]),
  );
  const isStored: IsStored = (branch, { next, ts }) => stored.has(keyOf(scrubPath(branch), next, ts));
  const memory = { known, isStored, reflogBytes: 0 };
  const found = walk?.gitDirs ?? gitDirs ?? [];
  const repositories = found.map((gitDir) => new ScannedRepository(gitDir, runGit, memory));
  stats.repos = repositories.length;
  // Reading the reflogs gets half of the time at most, so that git always has the other half.
  const newPushes = await findNewPushes(scan, repositories, stored, startedAt + budgetMs / 2);
  await readPushes(scan, newPushes, startedAt + budgetMs);
  if (walk && !progress.startAt) {
    progress.walkFrom = walk.stoppedAt;
    if (!walk.stoppedAt) progress.seenUpTo = progress.roundFrom;
  }
  return { units: scan.units, stats };
}

/** Looks for new pushes until the deadline, and measures those that the store has. */
async function findNewPushes(
  scan: Scan,
  repositories: readonly ScannedRepository[],
  stored: ReadonlyMap<string, StoredPush>,
  deadline: number,
): Promise<NewPush[]> {
  const { clock } = scan.options;
  const { known, progress, stats } = scan;
  const newPushes: NewPush[] = [];
  const first = Math.max(
    0,
    repositories.findIndex(({ gitDir }) => gitDir === progress.startAt),
  );
  progress.startAt = null;
  for (const repository of [...repositories.slice(first), ...repositories.slice(0, first)]) {
    if (clock.now() > deadline) {
      stats.budgetExhausted = true;
      progress.startAt = repository.gitDir;
      break;
    }
    progress.unreadDays.delete(repository.gitDir);
    try {
      if (!(await known.beginReading(repository.gitDir))) throw new GitUnanswered();
      newPushes.push(...(await newPushesOf(scan, repository, stored)));
    } catch (error) {
      if (!(error instanceof GitUnanswered)) throw error;
      known.readAgain(repository.gitDir);
      // On any of these days there may be a push.
      progress.unreadDays.set(repository.gitDir, new Set(dayKeysBetween(...recentDays(scan))));
    }
  }
  return newPushes;
}

/**
 * The first and the last day of those that may not be listed yet. Their pushes are read first, the newest day's first.
 */
const recentDays = ({ options: { localDateOf }, startedAt }: Scan): [string, string] => [
  localDateOf(startedAt - LONGEST_ABSENCE_MS),
  localDateOf(startedAt),
];

async function newPushesOf(
  scan: Scan,
  repository: ScannedRepository,
  stored: ReadonlyMap<string, StoredPush>,
): Promise<NewPush[]> {
  const { options, progress, stats } = scan;
  const { store, measure, localDateOf } = options;
  const reflogs = await repository.reflogs();
  if (!reflogs) stats.reposTooLarge++;
  const pushes = reflogs && pushesByBranch(reflogs);
  // A repository without a commit made on this machine is somebody else's project, so git is not started for it.
  if (!pushes || pushes.size === 0 || reflogs.madeHere.size === 0) return [];
  stats.reposWithPushes++;
  let found: Omit<NewPush, 'day'>[] = [];
  const newest = () => found.sort((a, b) => b.ts - a.ts).slice(0, NEW_PUSHES_CAP);
  let looked = 0;
  for (const [branch, events] of pushes) {
    const ref = scrubPath(branch);
    for (const [at, push] of events.entries()) {
      if (++looked % PUSHES_PER_TURN === 0) await nextTurn();
      const prevPushAt = events[at - 1]?.ts;
      const key = keyOf(ref, push.next, push.ts);
      const known = stored.get(key);
      if (known) {
        stats.pushesSeen++;
        const measured = measure({ pushedAt: push.ts, prevPushAt });
        if (measured && isNews(measured, known)) store.upsertMany([{ ...known, ...measured }]);
      } else if (push.ts >= reflogs.arrivedAt && !progress.notMine.has(key)) {
        found.push({ ...push, repository, branch, prevPushAt, key });
        // An unpacked archive may hold a repository with any number of pushes: memory holds only the newest.
        if (found.length >= 2 * NEW_PUSHES_CAP) found = newest();
      }
    }
  }
  const [firstRecentDay, today] = recentDays(scan);
  const newPushes: NewPush[] = [];
  for (const push of newest()) {
    const day = localDateOf(push.ts);
    newPushes.push({ ...push, day: day >= firstRecentDay && day <= today ? day : '' });
    if (newPushes.length % PUSHES_PER_TURN === 0) await nextTurn();
  }
  return newPushes;
}

const isNews = (measured: Measurement, known: Measurement): boolean =>
  measured.observed_coding_seconds !== known.observed_coding_seconds ||
  measured.unjudged_seconds !== known.unjudged_seconds ||
  measured.bracket?.from !== known.bracket?.from;

/** Has git tell what the pushes carried, until the deadline, and writes that. */
async function readPushes(scan: Scan, newPushes: NewPush[], deadline: number): Promise<void> {
  const { options, known, progress, stats } = scan;
  const isLast = ({ key }: NewPush) => Number(progress.triedInVain.has(key));
  newPushes.sort(
    (a, b) =>
      isLast(a) - isLast(b) ||
      byText(b.day, a.day) ||
      byText(a.repository.gitDir, b.repository.gitDir) ||
      b.ts - a.ts,
  );
  const withoutRemote = new Set<ScannedRepository>();
  let current: { repository: ScannedRepository; reflogs: Reflogs | null } | undefined;

  /** Whether this push needs no further look. */
  async function isRead(push: NewPush): Promise<boolean> {
    const { repository, key } = push;
    if (current?.repository !== repository) current = { repository, reflogs: await repository.reflogs() };
    const remote = await repository.remote();
    if (!remote) withoutRemote.add(repository);
    if (!remote || !current.reflogs) return true;
    const commits = await commitsOf(scan, push, current.reflogs);
    stats.pushesSeen++;
    if (!commits?.length) {
      stats.pushesNotMine++;
      // What git refuses to tell now, as of a disk that isn't there, it may tell another time.
      (commits ? progress.notMine : progress.triedInVain).add(key);
      return true;
    }
    await options.readVisitsBefore?.(push.ts);
    const unit = unitOf(scan, push, remote, commits);
    scan.units.push(unit);
    // Written at once, so that an end of the program costs nothing that git has told.
    const { written } = options.store.upsertMany([unit]);
    stats.written += written;
    return written > 0;
  }

  /** Returns the pushes about which git gave no answer. */
  async function readEach(pushes: readonly NewPush[]): Promise<NewPush[]> {
    const unanswered: NewPush[] = [];
    for (const push of pushes) {
      const isOver = options.clock.now() > deadline;
      stats.budgetExhausted ||= isOver;
      try {
        if (isOver || !(await isRead(push))) noteUnread(push);
      } catch (error) {
        if (!(error instanceof GitUnanswered)) throw error;
        unanswered.push(push);
      }
    }
    return unanswered;
  }

  function noteUnread({ repository, day, key }: NewPush): void {
    if (!day) return;
    const days = progress.unreadDays.get(repository.gitDir) ?? new Set();
    progress.unreadDays.set(repository.gitDir, days.add(day));
    // What git never answers isn't asked every few minutes.
    if (!progress.triedInVain.has(key)) known.readAgain(repository.gitDir);
  }

  const slow = await readEach(newPushes);
  for (const { repository } of slow) repository.askAgain();
  for (const push of await readEach(slow)) {
    noteUnread(push);
    progress.triedInVain.add(push.key);
  }
  stats.unresolvedRemote = withoutRemote.size;
  stats.unitsBuilt = scan.units.length;
}

/** The person's commits that a push carried. Null when git refuses to tell. */
async function commitsOf(
  { options: { wasTheirTurn } }: Scan,
  push: NewPush,
  reflogs: Reflogs,
): Promise<Commit[] | null> {
  if (!wasTheirTurn(push.ts)) return [];
  const carried = await resolvePushCommits(push.repository.ask, push.branch, push, reflogs);
  return carried?.filter(({ authored_at }) => wasTheirTurn(authored_at)) ?? null;
}

function unitOf(
  { options: { userId, measure, localDateOf }, startedAt }: Scan,
  { branch, next, ts, prevPushAt }: NewPush,
  { provider, owner, repo }: Remote,
  commits: Commit[],
): OutcomeUnit {
  return {
    user_id: userId ?? '',
    type: 'push',
    provider,
    owner,
    repo: `${provider}/${owner}/${repo}`,
    ref: scrubPath(branch),
    head: next,
    commits,
    pushed_at: ts,
    change_id: null,
    state: 'pushed',
    ...(measure({ pushedAt: ts, prevPushAt }) ?? UNMEASURED),
    local_date: localDateOf(ts),
    captured_at: startedAt,
  };
}
