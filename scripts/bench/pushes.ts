import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as pause } from 'node:timers/promises';
import { ONE_MINUTE_MS } from '@workmosaic/shared';
import { discoverGitDirs, indexLedger, OutcomeCapture } from '../../src/outcomes/index.ts';
import type { SystemTools } from '../../src/platform/platform.ts';
import type { Span } from '../../src/stats/index.ts';
import { systemClock } from '../../src/utils/timers.ts';
import { above, type BenchRow, below, costMs, figure } from '../tools/benchFigures.ts';

const REPOSITORIES = 200;
const FOLDERS_EACH = 250;
const BRANCHES = 5000;
const KNOWN_REPOSITORIES = 95;
const SPANS = 26_000;
const GOAL_MS = 50;

/** The longest time for which the work has kept everything else in the process waiting. */
async function holdOf<Answer>(work: () => Promise<Answer>) {
  const delays = monitorEventLoopDelay({ resolution: 1 });
  delays.enable();
  // The monitor sees nothing before its first turn.
  await pause(5);
  const startMs = performance.now();
  const answer = await work();
  const tookMs = performance.now() - startMs;
  delays.disable();
  return { answer, tookMs, heldMs: delays.max / 1e6 };
}

export async function benchWalk(): Promise<BenchRow[]> {
  const home = mkdtempSync(join(tmpdir(), 'wm-bench-'));
  for (let at = 0; at < REPOSITORIES * FOLDERS_EACH; at++) {
    const repository = join(home, `repository-${at % REPOSITORIES}`);
    const folder = at < REPOSITORIES ? '.git' : `src/${Math.floor(at / 4000)}/${at}`;
    mkdirSync(join(repository, folder), { recursive: true });
  }
  const { answer, tookMs, heldMs } = await holdOf(() => discoverGitDirs({ roots: [{ dir: home }] }));
  const { gitDirs, stats } = answer;
  rmSync(home, { recursive: true });
  return [
    figure(`A walk over ${stats.visited.toLocaleString('en')} folders`, tookMs, 'ms'),
    above('What it found within its budget', gitDirs.length, 'repositories', REPOSITORIES - 1),
    below('Its longest hold-up of everything else', heldMs, 'ms', GOAL_MS),
  ];
}

function aCapture(home: string, run: SystemTools['run']): OutcomeCapture {
  return new OutcomeCapture({
    computer: { os: 'darwin', home, tools: { exists: () => true, run } },
    userDataDir: home,
    settingsManager: { getSettings: () => ({ read_git_history: true }) },
    localDateOf: (ms) => new Date(ms).toISOString().slice(0, 10),
    getSpanStore: () => null,
    getOpenVisit: () => null,
    isPersonAway: () => false,
    getUserId: () => 'ada',
    userAt: () => 'ada',
    clock: systemClock,
  });
}

/** What happens every two minutes. */
export async function benchLook(): Promise<BenchRow[]> {
  const home = mkdtempSync(join(tmpdir(), 'wm-bench-'));
  const names = Array.from({ length: KNOWN_REPOSITORIES }, (_, at) => join(home, `repository-${at}`, '.git'));
  for (const [index, gitDir] of names.entries()) {
    for (let at = 0; at < 50; at++) {
      for (const folder of ['refs/remotes/origin', 'logs/refs/remotes/origin']) {
        const file = join(gitDir, folder, at % 10 === 0 ? `team-${at}/branch` : `branch-${at}`);
        mkdirSync(dirname(file), { recursive: true });
        writeFileSync(file, '');
      }
    }
    for (const workingCopy of index % 3 === 0 ? ['', 'worktrees/a', 'worktrees/b'] : ['']) {
      mkdirSync(join(gitDir, workingCopy, 'logs'), { recursive: true });
      writeFileSync(join(gitDir, workingCopy, 'logs/HEAD'), '');
    }
  }
  const capture = aCapture(home, async () => ({ code: 0, timedOut: false, stdout: '', stderr: '' }));
  await capture.runOnce();
  const cost = await costMs(() => capture.look());
  capture.store?.close();
  rmSync(home, { recursive: true });
  return [below(`A look at ${KNOWN_REPOSITORIES} unchanged repositories`, cost, 'ms', GOAL_MS)];
}

/** A pass over one repository with very many remote branches, a hundred of them pushed anew. */
export async function benchBranches(): Promise<BenchRow[]> {
  const home = mkdtempSync(join(tmpdir(), 'wm-bench-'));
  const logs = join(home, 'work/.git/logs');
  const heads = join(logs, 'refs/remotes/origin');
  mkdirSync(heads, { recursive: true });
  const sha = (at: number) => at.toString(16).padStart(40, '0');
  const line = (from: number, to: number, message: string) =>
    `${sha(from)} ${sha(to)} Ada <ada@example.com> ${1_770_000_000 + to} +0000\t${message}\n`;
  writeFileSync(join(logs, 'HEAD'), line(0, 1, 'commit: x'));
  for (let at = 0; at < BRANCHES; at++) {
    const first = at < 100 ? line(0, at + 1, 'update by push') : line(at, at + 1, 'fetch: new branch');
    const later = [2, 3, 4].map((step) => line(at + step - 1, at + step, 'fetch: fast-forward'));
    writeFileSync(join(heads, `branch-${at}`), first + later.join(''));
  }
  const run = async (_: string, args: readonly string[]) => {
    const stdout = args.includes('log') ? '' : 'https://code.example/acme/work';
    return { code: 0, timedOut: false, stdout, stderr: '' };
  };
  const capture = aCapture(home, run);
  const { tookMs, heldMs } = await holdOf(() => capture.runOnce());
  capture.store?.close();
  rmSync(home, { recursive: true });
  return [
    figure(`A pass over ${BRANCHES.toLocaleString('en')} remote branches`, tookMs, 'ms'),
    below('Its longest hold-up of everything else', heldMs, 'ms', GOAL_MS),
  ];
}

export async function benchIndex(): Promise<BenchRow[]> {
  const spans = Array.from({ length: SPANS }, (_, at) => {
    const app = ['Code', 'Slack', 'Mail'][at % 3];
    // Spans reach the ledger as they close, not as they began.
    const from = (at + (at % 7) * 2) * ONE_MINUTE_MS;
    const times = { first_opened_at: from, last_active_at: from + ONE_MINUTE_MS, active_seconds: 60 };
    const surface = { app, surface_type: 'app', surface_title: `${at}`, surface_text: `${app} — ${at}` };
    // As they come out of the file.
    return JSON.parse(JSON.stringify({ user_id: 'ada', ...surface, ...times })) as Span;
  });
  const startMs = performance.now();
  await indexLedger(spans, 'ada');
  const tookMs = performance.now() - startMs;
  return [below('The index over 26,000 spans, none of them judged', tookMs, 'ms', GOAL_MS)];
}
