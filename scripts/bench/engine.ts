import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { ONE_MINUTE_MS } from '@workmosaic/shared';
import { emitTimeline } from '../../src/taskInference/engine/emit.ts';
import { Desk } from '../../src/taskInference/engine/testing/desk.ts';
import { below, costMs, watchHoldUps } from '../tools/benchFigures.ts';

const LEDGER_BYTES = 50 * 1024 * 1024;

export async function benchEngine() {
  return [...(await longDay('', 0)), ...(await longDay(' without a backend', null)), await hydration()];
}

/** 500 visits in eleven hours with a break for lunch, and the engine's work at their end. */
async function longDay(circumstances: string, answerMs: number | null) {
  const desk = await Desk.open({ startAt: '2026-03-10T07:00:00Z' });
  desk.answerMs = answerMs;
  for (let visit = 0; visit < 250; visit++) {
    if (visit === 100) desk.sleepFor(45);
    await desk.browse(`https://docs.example.com/page-${visit % 180}`, 1.5, {
      extract_text: 'word '.repeat(80),
    });
    desk.focus(`Application ${visit % 12}`);
    await desk.work(1);
  }
  const { engine } = desk.hub.getAssembler()!;
  const tick = async () => {
    desk.clock.set(desk.clock.now() + 5000);
    desk.touch();
    engine.nativeActiveTracker._tick();
    // Part of the tick, as long as nothing leaves the computer.
    await engine.activeFire;
  };
  /** Ten seconds make a visit that counts. */
  const visit = async () => {
    await tick();
    await tick();
    await desk.wait(0);
  };
  const changeFocus = async (run: number) => {
    desk.focus(`Application ${run % 12}`);
    await engine.activeFire;
  };
  const emit = () => {
    engine.lastCommittedTailHash = null;
    return emitTimeline(engine);
  };
  const rows = [
    below(`native tick${circumstances}`, await costMs(tick), 'ms', 1),
    below(`focus change${circumstances}`, await costMs(changeFocus, visit), 'ms', 1),
    below(`emit${circumstances}`, await costMs(emit), 'ms', 10),
  ];
  await desk.close();
  return rows;
}

/**
 * The longest time for which starting on a big ledger holds up everything else: the best of some runs, since whatever
 * else the machine does only adds to it.
 */
async function hydration() {
  const desk = new Desk();
  writeLedger(desk.folder, desk.clock.now());
  const longestMs: number[] = [];
  for (let run = 0; run < 8; run++) {
    await desk.start({ startGated: true });
    const watch = watchHoldUps();
    await desk.resume();
    longestMs.push(await watch.end());
    desk.hub.shutdown();
  }
  await desk.close();
  return below('longest hold-up while a ledger of 50 MB is read', Math.min(...longestMs), 'ms', 50);
}

function writeLedger(folder: string, nowMs: number): void {
  const spans: string[] = [];
  const attributions: string[] = [];
  for (let bytes = 0, index = 0; bytes < LEDGER_BYTES; index++) {
    const first_opened_at = nowMs - index * 2 * ONE_MINUTE_MS;
    const span_id = `00000000-0000-4000-8000-${String(index).padStart(12, '0')}`;
    const line = JSON.stringify({
      span_id,
      user_id: 'ada',
      session_id: null,
      local_date: new Date(first_opened_at).toISOString().slice(0, 10),
      surface_type: 'web',
      surface_identity: `https://docs.example.com/page-${index % 500}`,
      app: 'Google Chrome',
      tab_id: 7,
      surface_title: `Page ${index % 500}`,
      surface_text: 'word '.repeat(60),
      first_opened_at,
      last_active_at: first_opened_at + ONE_MINUTE_MS,
      active_seconds: 60,
      media_active_seconds: 0,
      promoted: false,
      classifier_label: 'focus',
      coding: false,
    });
    spans.push(line);
    attributions.push(JSON.stringify({ span_id, session_id: `session-${index % 500}`, ts: first_opened_at }));
    bytes += line.length + 1;
  }
  mkdirSync(join(folder, 'logs'), { recursive: true });
  writeFileSync(join(folder, 'logs', 'task-spans.jsonl'), `${spans.reverse().join('\n')}\n`);
  writeFileSync(join(folder, 'logs', 'task-attributions.jsonl'), `${attributions.reverse().join('\n')}\n`);
}
