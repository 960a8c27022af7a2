import { setImmediate as nextTurn } from 'node:timers/promises';
import { scrubPath } from '../taskInference/index.ts';
import type { Clock } from '../utils/timers.ts';
import type { RunGit } from './git.ts';
import type { Measurement, OutcomeRecord } from './outcomeRecord.ts';
import type { OutcomeStore } from './outcomeStore.ts';
import type { PushTimes } from './pushBracket.ts';
import { parseRemoteUrl } from './remoteUrl.ts';
import { type DiscoveryStats, discoverGitDirs, type ScanRoot } from './repoDiscovery.ts';
import {
  machineLocalShas,
  otherBranchHeads,
  pushesByBranch,
  remoteReflogs,
  resolvePushCommits,
} from './repository.ts';
import { SCAN_DEFAULTS } from './scanDefaults.ts';

/** One time-out may come from a huge push. After this many in a row, git seems to hang and the repository is left. */
const MAX_TIME_OUTS_IN_A_ROW = 2;

/** Each scan writes the pushes of months again. All at once they would block the program. */
const WRITES_PER_TURN = 100;

const UNMEASURED: Measurement = { observed_coding_seconds: null, unjudged_seconds: 0, bracket: null };

export interface ScanOptions {
  roots: readonly ScanRoot[];
  /** Null where git isn't usable. */
  runGit: RunGit | null;
  store: Pick<OutcomeStore, 'upsertMany'>;
  measure: (times: PushTimes) => Measurement | null;
  localDateOf: (instantMs: number) => string;
  userId: string | null;
  /** Whether this person's account was in use at an instant. Commits and pushes of other times aren't theirs. */
  wasTheirTurn: (instantMs: number) => boolean;
  /** The repository to begin with; those that sort before it come last. */
  startAt?: string | null;
  budgetMs?: number;
  clock: Clock;
}

export interface ScanStats {
  repos: number;
  /** Repositories with pushes and with a commit made on this machine. */
  reposWithPushes: number;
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
  units: OutcomeUnit[];
  stats: ScanStats;
  /** Where the next scan should begin, when the budget didn't suffice. */
  resumeAt: string | null;
}

interface Scan extends Pick<ScanResult, 'units' | 'stats'> {
  runGit: RunGit;
  options: ScanOptions;
  startedAt: number;
  /** Also sets `budgetExhausted` in the statistics. */
  isOutOfTime(): boolean;
}

/** Reads all pushes of all repositories each time, and then writes them; the store recognises those that it has. */
export async function runCaptureScan(options: ScanOptions): Promise<ScanResult> {
  const { roots, runGit, store, startAt, budgetMs = SCAN_DEFAULTS.SCAN_BUDGET_MS, clock } = options;
  const startedAt = clock.now();
  const units: OutcomeUnit[] = [];
  const stats: ScanStats = {
    repos: 0,
    reposWithPushes: 0,
    pushesSeen: 0,
    pushesNotMine: 0,
    unitsBuilt: 0,
    written: 0,
    unresolvedRemote: 0,
    budgetExhausted: false,
    discovery: null,
  };
  if (!runGit) return { units, stats: { ...stats, gitUnavailable: true }, resumeAt: null };

  const { gitDirs, stats: discovery } = await discoverGitDirs({ roots, clock });
  stats.discovery = discovery;
  stats.repos = gitDirs.length;
  const isOutOfTime = () => (stats.budgetExhausted ||= clock.now() > startedAt + budgetMs);
  const scan = { units, stats, runGit, options, startedAt, isOutOfTime };

  const first = Math.max(0, startAt ? gitDirs.findIndex((gitDir) => gitDir >= startAt) : 0);
  let resumeAt: string | null = null;
  for (const gitDir of [...gitDirs.slice(first), ...gitDirs.slice(0, first)]) {
    resumeAt = gitDir;
    if (isOutOfTime()) break;
    await scanRepository(scan, gitDir);
  }
  stats.unitsBuilt = units.length;
  for (let at = 0; at < units.length; at += WRITES_PER_TURN) {
    stats.written += store.upsertMany(units.slice(at, at + WRITES_PER_TURN)).written;
    await nextTurn();
  }
  return { units, stats, resumeAt: stats.budgetExhausted ? resumeAt : null };
}

async function scanRepository(scan: Scan, gitDir: string): Promise<void> {
  const { stats } = scan;
  const { userId, measure, localDateOf, wasTheirTurn } = scan.options;
  const reflogs = await remoteReflogs(gitDir);
  const pushes = pushesByBranch(reflogs);
  if (pushes.size === 0) return;
  // A repository without a commit made on this machine is somebody else's project, so git is not started for it.
  const localShas = await machineLocalShas(gitDir);
  if (localShas.size === 0) return;
  stats.reposWithPushes++;

  let timeOuts = 0;
  const git = async (args: readonly string[]) => {
    const { output, timedOut } = await scan.runGit(gitDir, args);
    timeOuts = timedOut ? timeOuts + 1 : 0;
    return output;
  };
  const remote = parseRemoteUrl((await git(['remote', 'get-url', 'origin'])) ?? '');
  if (!remote) {
    stats.unresolvedRemote++;
    return;
  }
  const { provider, owner } = remote;
  const headsOfOthers = otherBranchHeads(reflogs);

  for (const [ref, events] of pushes) {
    for (const [at, push] of events.entries()) {
      if (timeOuts >= MAX_TIME_OUTS_IN_A_ROW || scan.isOutOfTime()) return;
      stats.pushesSeen++;
      const carried = wasTheirTurn(push.ts)
        ? await resolvePushCommits(git, push, localShas, (beforeMs) => headsOfOthers(ref, beforeMs))
        : [];
      const commits = carried.filter(({ authored_at }) => wasTheirTurn(authored_at));
      if (commits.length === 0) {
        stats.pushesNotMine++;
        continue;
      }
      scan.units.push({
        user_id: userId ?? '',
        type: 'push',
        provider,
        owner,
        repo: `${provider}/${owner}/${remote.repo}`,
        ref: scrubPath(ref),
        head: push.next,
        commits,
        pushed_at: push.ts,
        change_id: null,
        state: 'pushed',
        ...(measure({ pushedAt: push.ts, prevPushAt: events[at - 1]?.ts }) ?? UNMEASURED),
        local_date: localDateOf(push.ts),
        captured_at: scan.startedAt,
      });
    }
  }
}
