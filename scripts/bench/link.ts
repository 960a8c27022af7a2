import { fork } from 'node:child_process';
import { once } from 'node:events';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as wait } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { LocalServer } from '../../src/localServer/localServer.ts';
import { ScriptedExtension } from '../../src/localServer/testing/scriptedExtension.ts';
import { Desk } from '../../src/taskInference/engine/testing/desk.ts';
import { systemClock } from '../../src/utils/timers.ts';
import { above, below } from '../tools/benchFigures.ts';

const CLIENTS = 10;
const VISITS_PER_SECOND = 1000;
const SECONDS = 10;
const LONGEST_DELAY_MS = 20;

/** With it this file plays the extensions, in a process of their own: their work is not the program's. */
const PLAY_EXTENSIONS = 'play-extensions';
if (process.argv[2] === PLAY_EXTENSIONS) await sendVisits(Number(process.argv[3]));

/** A thousand visits a second from ten extensions, through the link into the engine. */
export async function benchLink() {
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
  const settingsManager = { getAllSettings: () => settings, getCommandRouter: () => null } as never;
  const server = new LocalServer(settingsManager, null, null, { ports: [0], getActivitySink: () => sink });
  await server.start();
  try {
    const load = fork(fileURLToPath(import.meta.url), [PLAY_EXTENSIONS, String(server.port)], {
      execArgv: ['--import', 'tsx'],
    });
    const stopped = new AbortController();
    const ended = once(load, 'exit').then(() => stopped.abort());
    const { signal } = stopped;
    await once(load, 'message', { signal });
    const startMs = performance.now();
    const sent = once(load, 'message', { signal }).then(() => performance.now() - startMs);
    const delay = monitorEventLoopDelay({ resolution: 1 });
    delay.enable();
    const sentMs = await sent;
    const perSecond = (received / sentMs) * 1000;
    delay.disable();
    const delayMs = delay.percentile(99) / 1_000_000;
    await ended;
    return [
      above('visits received from ten extensions', perSecond, '/s', VISITS_PER_SECOND * 0.95),
      below('event-loop delay meanwhile, 99 of 100 moments', delayMs, 'ms', LONGEST_DELAY_MS),
    ];
  } finally {
    await server.stop();
    desk.close();
    console.log = log;
  }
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
