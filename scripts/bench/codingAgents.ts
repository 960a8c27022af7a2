import { appendFileSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as pause } from 'node:timers/promises';
import { ONE_HOUR_MS } from '@workmosaic/shared';
import Database from 'better-sqlite3';
import { type AgentPrompt, promptAgent } from '../../src/platform/workbench/playedAgents.ts';
import { CodingBinder, DriftProbe, WslTranscripts } from '../../src/taskInference/index.ts';
import { systemClock } from '../../src/utils/timers.ts';
import { type BenchRow, below, figure, median, timeOf } from '../tools/benchFigures.ts';

/** Each has two transcripts beside its own, in which a sub-agent and a program ask: 2,000 in all. */
const CONVERSATIONS = 667;
const LIVE = 5;
const PROJECTS = 40;
const TICK_MS = 5000;
const TICKS = 60;
const BUBBLES = 20_000;
const HOLD_UP_GOAL_MS = 50;

/** The home of somebody who has worked with agents for a year. */
function busyHome() {
  const home = mkdtempSync(join(tmpdir(), 'wm-bench-'));
  const ask = (at: number, nowMs: number, agent: AgentPrompt['agent'] = 'claude-code') => {
    const prompt = {
      agent,
      conversation: `c${at}`,
      project: `p${at % PROJECTS}`,
      text: `Look at case ${nowMs}`,
    };
    return promptAgent({ os: 'darwin', home }, prompt, nowMs);
  };
  const files = Array.from({ length: CONVERSATIONS }, (_, at) =>
    ask(at, Date.now() - (at + 1) * ONE_HOUR_MS),
  );
  const needs = {
    context: { env: {}, home, platform: 'darwin' },
    consentGranted: () => true,
    logger: { log() {} },
    userDataDir: home,
  };
  const wsl = new WslTranscripts('darwin', { run: () => Promise.reject() });
  const binder = new CodingBinder({
    ...needs,
    wsl,
    timers: systemClock,
    isTracked: () => true,
    turnBegan: () => 0,
    wasTracked: () => true,
    wasExcluded: () => false,
  });
  const tickMs = (app: string, openedAt: number, nowMs: number) => {
    const times = { first_opened_at: openedAt, last_active_at: nowMs };
    const span = {
      span_id: `${app} ${openedAt}`,
      user_id: 'ada',
      surface_type: 'app' as const,
      app,
      surface_title: null,
      surface_text: '',
      ...times,
    };
    return timeOf(() => binder.decorate(span, nowMs));
  };
  return { needs, files, ask, tickMs, remove: () => rmSync(home, { recursive: true }) };
}

/**
 * Every tenth message is the person's. The assistant's messages have 4 kilobytes each, and the newest 2,000 messages
 * 50.
 */
function fillWithBubbles(file: string): Database.Database {
  const db = new Database(file);
  const insert = db.prepare('INSERT INTO cursorDiskKV VALUES (?, ?)');
  db.transaction(() => {
    for (let at = 0; at < BUBBLES; at++) {
      const bubble =
        at % 10 === 0
          ? { type: 1, text: 'Go on' }
          : { type: 2, text: 'word '.repeat(at < BUBBLES - 2000 ? 800 : 10_000) };
      insert.run(`bubbleId:c${at % 50}:${at}`, JSON.stringify(bubble));
    }
  })();
  return db;
}

export async function benchTicks(): Promise<BenchRow[]> {
  const { ask, tickMs, remove } = busyHome();
  const openedAt = Date.now();
  const ticks = Array.from({ length: TICKS }, (_, tick) => {
    const nowMs = openedAt + tick * TICK_MS;
    for (let at = 0; at < LIVE; at++) ask(at, nowMs);
    return tickMs('Terminal', openedAt, nowMs);
  });
  const editor = fillWithBubbles(ask(0, openedAt, 'cursor'));
  const cursorTickMs = (firstAt: number) =>
    median([0, 1, 2, 3, 4].map((at) => tickMs('Cursor', openedAt + firstAt + at, openedAt + TICK_MS)));
  const queryMs = cursorTickMs(0);
  editor.exec('BEGIN EXCLUSIVE');
  const lockedMs = cursorTickMs(5);
  editor.close();
  remove();
  return [
    below(
      'A tick with 2,000 transcripts and 5 live conversations',
      median(ticks.filter((_, at) => at % 3 > 0)),
      'ms',
      5,
    ),
    below('The tick that lists them', median(ticks.filter((_, at) => at % 3 === 0)), 'ms', 25),
    below('The same with a query of 20,000 chat messages', queryMs, 'ms', HOLD_UP_GOAL_MS),
    below('The same with their database locked', lockedMs, 'ms', HOLD_UP_GOAL_MS),
  ];
}

/** What somebody could have an agent write, or a program write in its place. */
export async function benchMadeTexts(): Promise<BenchRow[]> {
  const { files, ask, tickMs, remove } = busyHome();
  const openedAt = Date.now();
  tickMs('Terminal', openedAt, openedAt);
  const half = 2_500_000;
  appendFileSync(files[0], `{"a":${'['.repeat(half)}${']'.repeat(half)}}\n`);
  const bracketsMs = tickMs('Terminal', openedAt, openedAt + TICK_MS);
  // Three transcripts each.
  for (let at = 0; at < 1667; at++) ask(CONVERSATIONS + at, openedAt + 3 * TICK_MS);
  const filesMs = tickMs('Terminal', openedAt, openedAt + 3 * TICK_MS);
  remove();
  return [
    below('A tick after 5 MB of nested brackets', bracketsMs, 'ms', HOLD_UP_GOAL_MS),
    below('A tick after 5,000 new transcripts', filesMs, 'ms', HOLD_UP_GOAL_MS),
  ];
}

export async function benchProbe(): Promise<BenchRow[]> {
  const { needs, files, ask, remove } = busyHome();
  const output = `${JSON.stringify({ type: 'assistant', message: { content: [{ type: 'text', text: 'word '.repeat(60) }] } })}\n`;
  for (const file of files.slice(0, LIVE)) appendFileSync(file, output.repeat(10_000));
  fillWithBubbles(ask(0, Date.now(), 'cursor')).close();
  const probe = new DriftProbe({
    ...needs,
    clock: systemClock,
    appVersion: '1.0.0',
    hostname: 'bench',
    titleMinerStats: () => [],
    senderResults: () => [],
    post: async () => undefined,
  });
  const delays = monitorEventLoopDelay({ resolution: 1 });
  delays.enable();
  // The monitor sees nothing before its first turn.
  await pause(5);
  const startMs = performance.now();
  await probe.run();
  const tookMs = performance.now() - startMs;
  delays.disable();
  remove();
  return [
    figure('The daily probe of all that', tookMs, 'ms'),
    below('Its longest hold-up of everything else', delays.max / 1e6, 'ms', HOLD_UP_GOAL_MS),
  ];
}
