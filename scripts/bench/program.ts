import { spawn } from 'node:child_process';
import { mkdtempSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { playUntilNow } from '../../days/player/playUntilNow.ts';
import { findChromium } from '../../src/platform/workbench/findChromium.mjs';
import { below, figure } from '../tools/benchFigures.ts';
import { openProgram } from '../tools/openProgram.ts';
import { removeFolder } from '../tools/removeFolder.ts';

const STARTS = 5;
/** Until then come the jobs that follow a start once, and the runtime's giving back of what the start needed. */
const SETTLE_MS = 130_000;
const REST_MS = 60_000;

/** The whole program as it starts and as it rests, with every service on and a week behind it. */
export async function benchProgram() {
  const folder = mkdtempSync(join(tmpdir(), 'bench-program-'));
  console.warn = console.error = () => undefined;
  const { fetch } = globalThis;
  const backend = await playUntilNow(folder);
  // The played network reads every answer to its end.
  globalThis.fetch = fetch;
  try {
    return [...(await starts(folder)), ...(await rest(folder))];
  } finally {
    await backend.stop();
    await removeFolder(folder);
  }
}

/** Program and bare browser take turns, so that both meet the same machine; the best of each counts. */
async function starts(dataFolder: string) {
  const profile = mkdtempSync(join(tmpdir(), 'bench-browser-'));
  const times = { program: [] as number[], browser: [] as number[] };
  for (let run = 0; run <= STARTS; run++) {
    times.program.push(await startMs(dataFolder));
    times.browser.push(await bareBrowserMs(profile));
  }
  await removeFolder(profile);
  // The first start of each makes its browser's profile.
  const [program, browser] = [times.program, times.browser].map((all) => Math.min(...all.slice(1)));
  return [
    figure('start to the timeline on the screen', program, 'ms'),
    below('the same, against a bare browser with a static page', program / browser, 'times', 2),
  ];
}

async function startMs(dataFolder: string): Promise<number> {
  const { program, tookMs } = await openProgram(dataFolder);
  await program.stop();
  await delay(500);
  return tookMs;
}

const STATIC_PAGE = `<!doctype html><p>A page</p><script>
  new PerformanceObserver((list) => {
    const paint = list.getEntriesByName('first-contentful-paint')[0];
    if (paint) fetch('/painted?' + (performance.timeOrigin + paint.startTime));
  }).observe({ type: 'paint', buffered: true });
</script>`;

async function bareBrowserMs(profile: string): Promise<number> {
  let painted: (atMs: number) => void;
  const paint = new Promise<number>((resolve) => {
    painted = resolve;
  });
  const server = createServer((request, response) => {
    const atMs = /^\/painted\?(.+)/.exec(request.url ?? '')?.[1];
    if (atMs) painted(Number(atMs));
    response.setHeader('Content-Type', 'text/html').end(STATIC_PAGE);
  });
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  const startedMs = Date.now();
  const browser = spawn(findChromium()!, [
    '--headless=new',
    '--disable-gpu',
    '--no-first-run',
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-sync',
    '--disable-extensions',
    `--user-data-dir=${profile}`,
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    `http://127.0.0.1:${(server.address() as AddressInfo).port}/`,
  ]);
  const atMs = await paint;
  browser.kill();
  await new Promise((ended) => browser.once('exit', ended));
  server.close();
  server.closeAllConnections();
  return atMs - startedMs;
}

/** Nobody touches the program; its window is open. */
async function rest(dataFolder: string) {
  const { program } = await openProgram(dataFolder);
  await delay(SETTLE_MS);
  const before = await program.usage();
  await delay(REST_MS);
  const after = await program.usage();
  await program.stop();
  const share = (used: number) => (used / (REST_MS / 1000)) * 100;
  return [
    below('memory at rest, beside the browser', after.memoryBytes / 2 ** 20, 'MB', 120),
    below('processor at rest', share(after.cpuSec - before.cpuSec), '% of one core', 0.5),
    // An idle browser with an empty page takes about half of this.
    figure(
      'processor at rest, the browser with the open window',
      share(after.browserCpuSec - before.browserCpuSec),
      '% of one core',
    ),
  ];
}
