import { spawnSync } from 'node:child_process';
import { copyFileSync, cpSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { playUntilNow } from '../../days/player/playUntilNow.ts';
import { TaskEventStore } from '../../src/stats/index.ts';
import { atMost, type BenchRow, below, figure, watchHoldUps } from '../tools/benchFigures.ts';
import { openProgram } from '../tools/openProgram.ts';
import { removeFolder } from '../tools/removeFolder.ts';
import { addPastDays } from '../tools/usedFolder.ts';

const STARTS = 5;
/** Until then come the jobs that follow a start once, and the runtime's giving back of what the start needed. */
const SETTLE_MS = 190_000;
const ROW_BYTES = 8 * 1024;
const STORE_BYTES = 1024 ** 3;

type Program = Awaited<ReturnType<typeof openProgram>>['program'];

/** What one and two years of daily use cost, against a folder that is a week old. */
export async function benchYears(): Promise<BenchRow[]> {
  const folder = mkdtempSync(join(tmpdir(), 'bench-years-'));
  const folders = [0, 1, 2].map((years) => join(folder, String(years)));
  console.warn = console.error = () => undefined;
  const { fetch } = globalThis;
  const backend = await playUntilNow(folders[0]);
  // The played network reads every answer to its end.
  globalThis.fetch = fetch;
  try {
    for (const [years, used] of folders.entries()) {
      if (years === 0) continue;
      const filter = (path: string) => basename(path) !== 'colleagues' && !path.endsWith('.sock');
      cpSync(folders[0], used, { recursive: true, filter });
      addPastDays(used, years * 365);
    }
    return [...(await starts(folders)), ...(await showing(folders[1])), ...(await rest(folders))];
  } finally {
    await backend.stop();
    await removeFolder(folder);
  }
}

/** As the computer's shut-down ends the program, and not as a power failure does. */
async function end(program: Program): Promise<void> {
  await program.act({ do: 'shutDown' });
  await program.ended;
}

/** The folders take turns, so that all meet the same machine; the best of each counts. */
async function starts(folders: readonly string[]) {
  const times = folders.map((): number[] => []);
  for (let run = 0; run <= STARTS; run++) {
    for (const [years, folder] of folders.entries()) {
      const { program, tookMs } = await openProgram(folder);
      // The first start makes the browser's profile.
      if (run > 0) times[years].push(tookMs);
      await end(program);
    }
  }
  const [fresh, year, twoYears] = times.map((all) => Math.min(...all));
  return [
    figure('start to the timeline on the screen, after a week', fresh, 'ms'),
    atMost('  after a year, against that', year / fresh, 'times', 1.2),
    figure('  after two years, against that', twoYears / fresh, 'times'),
  ];
}

/** How long the page and the process behind it are busy when the person comes back to the window. */
async function showing(folder: string) {
  const { program, windowId } = await openProgram(folder);
  await delay(5000);
  const longest: number[] = [];
  for (let run = 0; run < 5; run++) {
    await program.act({ do: 'closeWindow', id: windowId });
    await program.waitFor((state) => state.windows.every(({ state: now }) => now !== 'shown'));
    await delay(1000);
    await program.act({ do: 'openProgram' });
    let [longestMs, untilMs] = [0, performance.now() + 1000];
    while (performance.now() < untilMs) {
      const askedMs = performance.now();
      await program.heading(windowId);
      longestMs = Math.max(longestMs, performance.now() - askedMs);
    }
    longest.push(longestMs);
  }
  await end(program);
  return [
    below('longest wait for an answer when the window is shown again', Math.min(...longest), 'ms', 100),
  ];
}

/** Nobody touches the programs; their windows are open. */
async function rest(folders: readonly string[]) {
  const programs = await Promise.all(folders.map(openProgram));
  await delay(SETTLE_MS);
  const usages = await Promise.all(programs.map(({ program }) => program.usage()));
  for (const { program } of programs) await end(program);
  const [fresh, year, twoYears] = usages.map(({ memoryBytes }) => memoryBytes / 2 ** 20);
  return [
    figure('memory at rest, after a week', fresh, 'MB'),
    atMost('  after a year, against that', year / fresh, 'times', 1.25),
    figure('  after two years, against that', twoYears / fresh, 'times'),
  ];
}

/** A store as a killed program leaves it, which nothing has read since the computer was started. */
export async function benchLargeStore(): Promise<BenchRow[]> {
  const folder = mkdtempSync(join(tmpdir(), 'bench-large-'));
  try {
    const filled = new TaskEventStore({ userDataDir: folder, fileName: 'filled.sqlite' });
    const written = filled.withHandle((db) => {
      const insert = db.prepare(
        `INSERT INTO task_events (id, user_id, occurred_at, title, source, evidence)
        VALUES (?, 'ada', ?, 'Plan', 'inferred', ?)`,
      );
      const evidence = 'x'.repeat(ROW_BYTES);
      db.transaction(() => {
        for (let id = 0; id < STORE_BYTES / ROW_BYTES; id++) insert.run(`${id}`, `${id}`, evidence);
      })();
      db.pragma('wal_checkpoint(TRUNCATE)');
    });
    if (!written.success) throw new Error(written.error);
    filled.seedWatermark('ada', 1);
    const file = join(folder, 'task-events.sqlite');
    copyFileSync(filled.filePath, file);
    const [holdUps, times]: number[][] = [[], []];
    for (let run = 0; run < 3; run++) {
      copyFileSync(`${filled.filePath}-wal`, `${file}-wal`);
      // Only Linux can be told to forget a file; elsewhere the check meets it in memory.
      spawnSync('dd', [`if=${file}`, 'iflag=nocache', 'count=0']);
      const [watch, startMs] = [watchHoldUps(), performance.now()];
      const store = new TaskEventStore({ userDataDir: folder });
      await store.opened();
      times.push(performance.now() - startMs);
      holdUps.push(await watch.end());
      if (store.getWatermark('ada') !== 1) throw new Error('The store did not open');
      store.close();
    }
    filled.close();
    return [
      below('longest hold-up while a store of 1 GB opens after a kill', Math.min(...holdUps), 'ms', 50),
      figure('  until it is open', Math.min(...times), 'ms'),
    ];
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}
