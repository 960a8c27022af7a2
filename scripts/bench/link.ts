import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as wait } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { LocalServer } from '../../src/localServer/localServer.ts';
import { ScriptedExtension } from '../../src/localServer/testing/scriptedExtension.ts';
import { Desk } from '../../src/taskInference/engine/testing/desk.ts';
import { systemClock } from '../../src/utils/timers.ts';
import { above, below, watchHoldUps } from '../tools/benchFigures.ts';

const CLIENTS = 10;
const VISITS_PER_SECOND = 1000;
const SECONDS = 10;
const LONGEST_DELAY_MS = 20;

const BACKLOG = 2500;
const LONGEST_HOLD_UP_MS = 50;
const NAMING_MS = 1000;
const LONGEST_BACKLOG_MS = 120_000;
/** How much more a visit may cost among many than among few: the cost must grow with their number, not faster. */
const LINEAR = 1.5;

/** With one of these this file plays the extensions, in a process of their own: their work is not the program's. */
const PLAYS = { 'visits as they come': sendVisits, 'a backlog': sendBacklog };
type Play = keyof typeof PLAYS;
if (process.argv[2] in PLAYS) {
  const [port, count] = process.argv.slice(3).map(Number);
  await PLAYS[process.argv[2] as Play](port, count);
}

/** A thousand visits a second from ten extensions, through the link into the engine. */
export function benchLink() {
  return withLink(async ({ play, received }) => {
    const { sent, ended } = await play('visits as they come');
    const startMs = performance.now();
    const delay = monitorEventLoopDelay({ resolution: 1 });
    delay.enable();
    await sent;
    const perSecond = (received() / (performance.now() - startMs)) * 1000;
    delay.disable();
    const delayMs = delay.percentile(99) / 1_000_000;
    await ended;
    return [
      above('visits received from ten extensions', perSecond, '/s', VISITS_PER_SECOND * 0.95),
      below('event-loop delay meanwhile, 99 of 100 moments', delayMs, 'ms', LONGEST_DELAY_MS),
    ];
  });
}

/** An extension was offline for long, and sends all its visits at once. The best run counts, as on an idle machine. */
export async function benchBacklog() {
  const few = await bestOf(3, () => takeBacklog(BACKLOG / 5));
  const all = await bestOf(3, () => takeBacklog(BACKLOG));
  return [
    below(`longest hold-up while ${BACKLOG} visits come at once`, all.holdUpMs, 'ms', LONGEST_HOLD_UP_MS),
    below(
      'processor time for each of them, against a fifth as many',
      all.costMs / few.costMs,
      'times',
      LINEAR,
    ),
  ];
}

async function bestOf(runs: number, measure: () => Promise<{ holdUpMs: number; costMs: number }>) {
  const all = [];
  for (let run = 0; run < runs; run++) all.push(await measure());
  return {
    holdUpMs: Math.min(...all.map(({ holdUpMs }) => holdUpMs)),
    costMs: Math.min(...all.map(({ costMs }) => costMs)),
  };
}

function takeBacklog(count: number) {
  return withLink(async ({ desk, play }) => {
    const { answer } = desk;
    desk.answer = async (artifacts) => {
      await wait(NAMING_MS);
      return answer(artifacts);
    };
    const { go } = await play('a backlog', count);
    const before = process.cpuUsage();
    const watch = watchHoldUps();
    go();
    // The last visit is still open.
    const isStored = () => desk.hub.getSpanStore()!.readAll().length >= count - 1;
    for (const giveUpMs = performance.now() + LONGEST_BACKLOG_MS; !isStored(); await wait(20)) {
      if (performance.now() > giveUpMs) throw new Error('not every visit was stored');
    }
    await wait(2 * NAMING_MS);
    const holdUpMs = await watch.end();
    const { user, system } = process.cpuUsage(before);
    return { holdUpMs, costMs: (user + system) / 1000 / count };
  });
}

interface Link {
  desk: Desk;
  received(): number;
  /** Resolves when the extensions are connected. */
  play(
    what: Play,
    ...args: number[]
  ): Promise<{ sent: Promise<unknown>; ended: Promise<unknown>; go(): void }>;
}

/** The engine behind the link, in real time. */
async function withLink<Measured>(measure: (link: Link) => Promise<Measured>): Promise<Measured> {
  const { log } = console;
  console.log = () => undefined;
  const desk = await Desk.open({ startAt: new Date().toISOString(), deps: { clock: systemClock } });
  const settings = { ...desk.settings, blocker_mode: 'strict', no_scan_list: [] };
  let received = 0;
  const sink = {
    onActivityEntry(payload: unknown) {
      received += 1;
      desk.hub.onActivityEntry(payload);
    },
    onActivityDelta: (payload: unknown) => desk.hub.onActivityDelta(payload),
  };
  const settingsManager = { getSettings: () => settings, getCommandRouter: () => null } as never;
  const server = new LocalServer(settingsManager, null, null, { ports: [0], getActivitySink: () => sink });
  await server.start();
  const loads: ChildProcess[] = [];
  try {
    return await measure({
      desk,
      received: () => received,
      async play(what, ...args) {
        const load = fork(fileURLToPath(import.meta.url), [what, String(server.port), ...args.map(String)], {
          execArgv: ['--import', 'tsx'],
        });
        loads.push(load);
        const stopped = new AbortController();
        const ended = once(load, 'exit').then(() => stopped.abort());
        const { signal } = stopped;
        await once(load, 'message', { signal });
        const sent = once(load, 'message', { signal });
        sent.catch(() => undefined);
        return { sent, ended, go: () => load.send('go') };
      },
    });
  } finally {
    for (const load of loads) load.kill();
    await server.stop();
    await desk.close();
    console.log = log;
  }
}

/** Twenty seconds on each of many pages. */
async function sendBacklog(port: number, count: number): Promise<void> {
  const extension = await ScriptedExtension.connect({ ports: [port] });
  process.send?.('connected');
  await once(process, 'message');
  const nowMs = Date.now();
  for (let sent = 0; sent < count; sent += 1) {
    const startMs = nowMs - (count - sent) * 20_000;
    void extension.visit({
      url: `https://docs.example.com/page-${sent}`,
      title: `Page ${sent}`,
      extract: 'word '.repeat(80),
      startMs,
      endMs: startMs + 20_000,
    });
  }
  // Its connection keeps the process alive: leaving now would cut off what is on its way.
  process.send?.('sent');
}

/** Half of the extensions have a socket, the others send requests. */
async function sendVisits(port: number): Promise<void> {
  const extensions = await Promise.all(
    Array.from({ length: CLIENTS }, (_, index) =>
      ScriptedExtension.connect({ ports: [port], transport: index % 2 === 0 ? 'socket' : 'polling' }),
    ),
  );
  process.send?.('connected');
  const startMs = performance.now();
  const answers: Promise<unknown>[] = [];
  for (let sent = 0; sent < VISITS_PER_SECOND * SECONDS; sent += 1) {
    const dueMs = startMs + (sent * 1000) / VISITS_PER_SECOND;
    if (dueMs > performance.now()) await wait(dueMs - performance.now());
    const endMs = Date.now();
    answers.push(
      extensions[sent % CLIENTS].visit({
        url: `https://docs.example.com/page-${sent % 400}`,
        title: `Page ${sent % 400}`,
        tab: sent % 40,
        extract: 'word '.repeat(80),
        startMs: endMs - 1000,
        endMs,
      }),
    );
  }
  await Promise.all(answers);
  process.send?.('sent');
  await Promise.all(extensions.map((extension) => extension.disconnect()));
  process.disconnect?.();
}
