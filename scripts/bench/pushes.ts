import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as pause } from 'node:timers/promises';
import { ONE_MINUTE_MS } from '@workmosaic/shared';
import { discoverGitDirs, indexLedger } from '../../src/outcomes/index.ts';
import type { Span } from '../../src/stats/index.ts';
import { above, type BenchRow, below, figure } from '../tools/benchFigures.ts';

const REPOSITORIES = 200;
const FOLDERS_EACH = 250;
const SPANS = 26_000;
const GOAL_MS = 50;

export async function benchWalk(): Promise<BenchRow[]> {
  const home = mkdtempSync(join(tmpdir(), 'wm-bench-'));
  for (let at = 0; at < REPOSITORIES * FOLDERS_EACH; at++) {
    const repository = join(home, `repository-${at % REPOSITORIES}`);
    const folder = at < REPOSITORIES ? '.git' : `src/${Math.floor(at / 4000)}/${at}`;
    mkdirSync(join(repository, folder), { recursive: true });
  }
  const delays = monitorEventLoopDelay({ resolution: 1 });
  delays.enable();
  // The monitor sees nothing before its first turn.
  await pause(5);
  const startMs = performance.now();
  const { gitDirs, stats } = await discoverGitDirs({ roots: [{ dir: home }] });
  const tookMs = performance.now() - startMs;
  delays.disable();
  rmSync(home, { recursive: true });
  return [
    figure(`A walk over ${stats.visited.toLocaleString('en')} folders`, tookMs, 'ms'),
    above('What it found within its budget', gitDirs.length, 'repositories', REPOSITORIES - 1),
    below('Its longest hold-up of everything else', delays.max / 1e6, 'ms', GOAL_MS),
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
