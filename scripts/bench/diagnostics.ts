import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { buildBundle } from '../../src/diagnostics/diagnosticsBundle.ts';
import { Sendable } from '../../src/taskInference/index.ts';
import { type BenchRow, below, figure } from '../tools/benchFigures.ts';

/** What the engine writes in two busy days. */
const LOG_BYTES = 900_000;
const GOAL_MS = 50;

function aLog(): string {
  let log = '';
  for (let visit = 0; log.length < LOG_BYTES; visit++) {
    const record = {
      ts: Date.now(),
      evt: 'span_persisted',
      owner: 'ada',
      span_id: `81f7169f-08bd-4801-9290-${String(visit).padStart(12, '0')}`,
      surface_identity:
        visit % 2 ? `https://docs.example.com/plans/${visit}?view=all` : 'app:Code#file:plan.ts',
      tasks: [{ label: 'Quarterly planning', evidence: `Docs: Quarterly plan, draft ${visit}` }],
    };
    log += `${JSON.stringify(record)}\n`;
  }
  return log;
}

/** The focus sensor and every request wait behind whatever a report does in one go. */
export async function benchBundle(): Promise<BenchRow[]> {
  const logsDir = mkdtempSync(join(tmpdir(), 'wm-bench-'));
  writeFileSync(join(logsDir, 'task-inference.jsonl'), aLog());
  const delays = monitorEventLoopDelay({ resolution: 1 });
  delays.enable();
  const startMs = performance.now();
  const sendable = new Sendable(() => ({ tracking_excluded_apps: ['Diary'] }), 'darwin');
  await buildBundle({ logsDir, userId: 'ada', judgeLog: (lines) => sendable.ofLog(lines, 0, []) });
  const tookMs = performance.now() - startMs;
  delays.disable();
  rmSync(logsDir, { recursive: true });
  const pauseMs = delays.max / 1e6;
  return [
    figure('The diagnostics of two busy days', tookMs, 'ms'),
    below('Their longest hold-up of everything else', pauseMs, 'ms', GOAL_MS),
  ];
}
