import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { startBackend } from '../../backend/server.ts';
import { DayPlayer } from '../../days/player/dayPlayer.ts';
import { openConversation } from '../../src/platform/workbench/playedWindows/playedApps.ts';
import { readWindow, walkWindow } from '../../src/platform/workbench/playedWindows/windowReaders.ts';
import { ScriptedDesktop } from '../../src/platform/workbench/scriptedDesktop.ts';
import { extractFromWalk } from '../../src/taskInference/appText/appTextExtractor.ts';
import { extractFromText, winReadOpts } from '../../src/taskInference/appText/winAppTextExtractor.ts';
import type { Span } from '../../src/taskInference/engine/span.ts';
import { type DeltaRow, LiveDeltaEvidence } from '../../src/taskInference/index.ts';
import { LEDGER_TAIL_BYTES, ROW_WINDOW_MS } from '../../src/taskInference/typedLines/liveDeltaEvidence.ts';
import { below, costMs, medianMs, timeOf, watchHoldUps } from '../tools/benchFigures.ts';

const APPS = ['Slack', 'Discord', 'Obsidian', 'Notion', 'Claude', 'ChatGPT'];
const TREE_NODES = 5000;
const EVENING_MS = Date.parse('2026-03-10T20:00:00Z');
const sentence = (index: number) =>
  `The week view needs change number ${index} before it can ship on Thursday`;
const chatOf = (length: number) =>
  Array.from({ length }, (_, index) => `${index % 2 ? 'Mara' : 'You'}: ${sentence(index)}`);

/** The median of the quietest of some rounds: whatever else the machine does only adds to it. */
const quietMs = (run: () => unknown) => Math.min(...Array.from({ length: 10 }, () => medianMs(run, 11)));

export async function benchExtraction() {
  return (['darwin', 'win32'] as const).map((os) => {
    const slowestMs = Math.max(...APPS.map((app) => extractionMs(os, app)));
    return below(`extract 5,000 nodes on ${os}, the slowest application`, slowestMs, 'ms', 5);
  });
}

function extractionMs(os: 'darwin' | 'win32', app: string): number {
  const desktop = new ScriptedDesktop(os);
  const readWith = (messages: number) => {
    openConversation(desktop, { app, name: 'launch', lines: chatOf(messages) });
    const { pid } = desktop.front!;
    const read = os === 'darwin' ? walkWindow(desktop, pid) : readWindow(desktop, pid, winReadOpts(app));
    return read as { nodes?: unknown[]; tree?: unknown[] };
  };
  const { nodes, tree } = readWith(1000);
  const raw = readWith(Math.ceil((1000 * TREE_NODES) / (nodes?.length ?? tree?.length ?? 1000)));
  const extract = os === 'darwin' ? extractFromWalk : extractFromText;
  if (extract(raw, app).degraded) throw new Error(`${app} gave no text on ${os}`);
  return quietMs(() => extract(raw, app));
}

/** In the whole program, with the reads that the ticks start. */
export async function benchTick() {
  const folder = mkdtempSync(join(tmpdir(), 'bench-text-'));
  const start = EVENING_MS - ROW_WINDOW_MS;
  const backend = await startBackend({ port: 0, dataFolder: join(folder, 'backend'), now: () => start });
  const settings = { read_app_text_content: true, read_screen_text: true };
  const day = { platform: 'darwin', timezone: 'UTC', start, settings } as const;
  const player = new DayPlayer(day, { backend, folder: join(folder, 'user') });
  await player.begin();
  const { clock, desktop, program } = player;
  const { engine } = program!.services.taskInference!.getAssembler()!;
  const tick = () => {
    clock.set(clock.now() + 5000);
    engine.nativeActiveTracker._tick();
  };
  const rows = [];
  for (const app of ['Slack', 'Notes']) {
    await player.happen({ conversation: { app, name: 'launch', lines: chatOf(50) } });
    await player.passUntil(clock.now() + 1_200_000);
    const readsBefore = desktop.front!.timesRead;
    const ms = await costMs(tick, () => clock.advanceTo(clock.now()));
    if (desktop.front!.timesRead === readsBefore) throw new Error(`${app} was not read`);
    rows.push(below(`native tick with all binders, in ${app}`, ms, 'ms', 1));
  }
  await player.quit();
  await backend.stop();
  rmSync(folder, { recursive: true });
  return rows;
}

export async function benchTypedLines() {
  const folder = mkdtempSync(join(tmpdir(), 'bench-lines-'));
  const deltasPath = join(folder, 'task-deltas.jsonl');
  const launch = (spans: Span[]) =>
    new LiveDeltaEvidence({
      deltasPath,
      spans: () => spans,
      selfNames: () => ['Ada'],
      userId: () => 'ada',
      isSendable: () => true,
      now: () => EVENING_MS,
    });

  const { rows, spans } = twelveHours(20_000);
  const linesOf = (ledger: DeltaRow[]) => ledger.map((row) => `${JSON.stringify(row)}\n`).join('');
  writeFileSync(deltasPath, linesOf(rows));
  const evidence = launch(spans);
  await evidence.load();
  const fire = (visits: number) => () => evidence.stamp(spans.slice(-visits), EVENING_MS);
  const firstJoinMs = timeOf(fire(10));
  const firstFullJoinMs = timeOf(fire(40));
  const joinMs = quietMs(fire(40));

  writeFileSync(deltasPath, linesOf(twelveHours(60_000).rows).slice(-LEDGER_TAIL_BYTES));
  const longestMs: number[] = [];
  for (let run = 0; run < 5; run++) {
    const watch = watchHoldUps();
    await launch([]).load();
    longestMs.push(await watch.end());
  }
  rmSync(folder, { recursive: true });
  return [
    below('first call after a launch: 20,000 typed lines, 10 of 40 surfaces', firstJoinMs, 'ms', 20),
    below('the next one, on all 40 surfaces', firstFullJoinMs, 'ms', 50),
    below('join 20,000 typed lines with 600 spans', joinMs, 'ms', 20),
    below('longest hold-up while 16 MiB of typed lines are read', Math.min(...longestMs), 'ms', 50),
  ];
}

/** Visits to twenty conversations and twenty pages in turn, with lines, clicks and snapshots all the way. */
function twelveHours(count: number): { rows: DeltaRow[]; spans: Span[] } {
  const startMs = EVENING_MS - ROW_WINDOW_MS;
  const visitMs = ROW_WINDOW_MS / 600;
  const spans = Array.from({ length: 600 }, (_, index) => ({
    span_id: `span-${index}`,
    user_id: 'ada',
    app: index % 2 ? 'Arc' : 'Slack',
    surface_identity: `${index % 2 ? 'https://example.com/page-' : 'app:Slack#convo:channel-'}${index % 40}`,
    first_opened_at: startMs + index * visitMs,
    last_active_at: startMs + (index + 1) * visitMs,
  })) as Span[];
  const rows = Array.from({ length: count }, (_, index): DeltaRow => {
    const ts = Math.round(startMs + (index * ROW_WINDOW_MS) / count);
    const { app, surface_identity } = spans[Math.floor((ts - startMs) / visitMs)];
    const head = { ts, local_date: '2026-03-10', user_id: 'ada', surface_identity, app, tab_id: null };
    const isOwn = index % 3 === 0;
    if (app === 'Slack') {
      const author = isOwn ? 'Ada:' : 'Mara:';
      const line = {
        kind: index % 20 ? 'delta' : 'snapshot',
        author,
        text: `${author} ${sentence(index)}`,
      } as const;
      return { ...head, surface_type: 'app', read: 'ax', read_identity: surface_identity, ...line };
    }
    const web = { ...head, surface_type: 'web', read: 'web' } as const;
    if (index % 4 === 0) return { ...web, kind: 'click', author: 'user', target: 'Send (Ctrl-Enter)' };
    return { ...web, kind: 'delta', author: isOwn ? 'user' : null, text: sentence(index) };
  });
  return { rows, spans };
}
