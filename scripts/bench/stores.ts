import { appendFileSync, mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { HELD_DAYS, ONE_DAY_MS, ONE_MINUTE_MS } from '@workmosaic/shared';
import type { TaskEventRow } from '../../src/bridge/storeRows.ts';
import { BlockStore } from '../../src/stats/blockStore.ts';
import { calendarRuns, toDayRun } from '../../src/stats/collapseToRuns.ts';
import { type Span, SpanStore } from '../../src/stats/spanStore.ts';
import { StatsCache, TASK_ROW_CAP } from '../../src/stats/statsCache.ts';
import { _toParams, type NewTaskEventRow } from '../../src/stats/taskEventRows.ts';
import { TASK_EVENT_STATEMENTS } from '../../src/stats/taskEventSchema.ts';
import { TaskEventStore } from '../../src/stats/taskEventStore.ts';
import { sqliteEngine } from '../../src/storage/sqliteEngine.ts';
import { BASE_PRAGMAS } from '../../src/storage/sqliteRecovery.ts';
import { atMost, below, figure, median, timeOf } from '../tools/benchFigures.ts';

const FIRST_MS = Date.parse('2025-01-06T08:00:00Z');
const LEDGER_BYTES = 50 * 1024 * 1024;
const USER = 'ada';

/** The median of several runs of each, taken in turn so that both meet the same machine. */
function compare(runs: number, ours: (run: number) => unknown, bare: (run: number) => unknown) {
  const times = { ours: [] as number[], bare: [] as number[] };
  for (let run = 0; run < runs; run++) {
    times.ours.push(timeOf(() => ours(run)));
    times.bare.push(timeOf(() => bare(run)));
  }
  return { oursMs: median(times.ours), bareMs: median(times.bare) };
}

function ratio(name: string, { oursMs, bareMs }: { oursMs: number; bareMs: number }, goal: number) {
  return atMost(name, oursMs / bareMs, 'times the bare work', goal);
}

const localDay = (day: number) => new Date(FIRST_MS + day * ONE_DAY_MS).toISOString().slice(0, 10);

function aRow(id: string, startMs: number): NewTaskEventRow {
  const [start, end] = [startMs, startMs + 3 * ONE_MINUTE_MS].map((ms) => new Date(ms).toISOString());
  return {
    id,
    user_id: USER,
    occurred_at: start,
    title: `Task ${id}`,
    active_seconds: 170,
    duration_minutes: 3,
    source: 'inferred',
    inference_window: `[${start},${end})`,
    session_id: `session-${id}`,
    local_date: start.slice(0, 10),
    surfaces: ['app:Code', 'https://docs.example.com/plan'],
    evidence: 'Drafting the plan for the quarter',
  };
}

const manyRows = (name: string, count: number, fromMs: number) =>
  Array.from({ length: count }, (_, index) => aRow(`${name}-${index}`, fromMs + index * 4 * ONE_MINUTE_MS));

function benchSync(folder: string) {
  const store = new TaskEventStore({ userDataDir: folder });
  const plain = new (sqliteEngine()!)(join(folder, 'plain.sqlite'));
  const schema = store.withHandle((db) =>
    db
      .prepare("SELECT sql FROM sqlite_schema WHERE sql IS NOT NULL AND tbl_name = 'task_events'")
      .pluck()
      .all(),
  );
  plain.exec(`${BASE_PRAGMAS} ${schema.success && schema.data.join(';')}`);
  const insert = plain.prepare(TASK_EVENT_STATEMENTS.insert);
  const clear = plain.prepare(TASK_EVENT_STATEMENTS.deleteTail);
  const rows = (run: number) => ({
    freezeRows: manyRows(`frozen-${run}`, 20, FIRST_MS + run * 80 * ONE_MINUTE_MS),
    tailRows: manyRows(`tail-${run}`, 500, FIRST_MS + (run + 1) * 80 * ONE_MINUTE_MS),
  });
  const prepared = Array.from({ length: 61 }, (_, run) => rows(run));
  store.seedWatermark(USER, 0);
  const result = compare(
    prepared.length,
    (run) => store.syncTimeline({ userId: USER, ...prepared[run], watermarkMs: run + 1 }),
    (run) =>
      plain
        .transaction(() => {
          clear.run(USER);
          for (const row of prepared[run].freezeRows) insert.run(_toParams(row));
          for (const row of prepared[run].tailRows) insert.run(_toParams({ ...row, settled: 0 }));
        })
        .immediate(),
  );
  plain.close();
  store.close();
  return ratio('sync 20 frozen and 500 tail rows', result, 1.5);
}

function benchHistory(folder: string) {
  const perDay = 110;
  const first = new TaskEventStore({ userDataDir: folder });
  for (let day = 0; day < 400; day++) {
    const freezeRows = manyRows(`day-${day}`, perDay, FIRST_MS + day * ONE_DAY_MS);
    first.syncTimeline({ userId: USER, freezeRows });
  }
  first.close();
  let store = first;
  const openMs = timeOf(() => {
    store = new TaskEventStore({ userDataDir: folder });
  });
  const lastDay = new Date(FIRST_MS + 399 * ONE_DAY_MS).toISOString().slice(0, 10);
  const dayMs = timeOf(() =>
    store.selectLocalDateRange({ userId: USER, fromDate: lastDay, toDate: lastDay }),
  );
  store.close();
  return [below('open 400 days of rows', openMs, 'ms', 250), below('read a day out of 400', dayMs, 'ms', 5)];
}

/** Ninety busy days, as the pages ask for them. */
async function benchReading(folder: string) {
  const tasks = new TaskEventStore({ userDataDir: folder });
  const blocks = new BlockStore({ userDataDir: folder });
  const perDay = Math.ceil(TASK_ROW_CAP / HELD_DAYS);
  for (let day = 0; day < HELD_DAYS; day++) {
    const freezeRows = manyRows(`day-${day}`, perDay, FIRST_MS + day * ONE_DAY_MS).map((row, index) => ({
      ...row,
      title: `Task ${(index * 7) % 23}`,
      session_id: `session-${day}-${(index * 7) % 23}`,
      local_date: localDay(day),
    }));
    tasks.syncTimeline({ userId: USER, freezeRows });
  }
  const cache = new StatsCache({
    authManager: { ensureValidToken: async () => true, getSession: () => ({ user: { id: USER } }) },
    taskEventStore: tasks,
    blockStore: blocks,
    getTimezone: () => 'UTC',
    now: () => FIRST_MS + HELD_DAYS * ONE_DAY_MS,
  });
  const startMs = performance.now();
  const longestPrimeStepMs = await longestPauseMs(() => cache.prime());
  const primeMs = performance.now() - startMs;

  const tail = manyRows('tail', 50, FIRST_MS + HELD_DAYS * ONE_DAY_MS).map((row) => ({ ...row, settled: 0 }));
  const pushTimes: number[] = [];
  const snapshotTimes: number[] = [];
  for (let run = 0; run < 101; run++) {
    const rows = structuredClone(tail) as TaskEventRow[];
    pushTimes.push(timeOf(() => cache.replaceTaskTail(USER, rows)));
    snapshotTimes.push(timeOf(() => cache.getSnapshot()));
  }
  const { data: rows } = tasks.selectLocalDateRange({
    userId: USER,
    fromDate: localDay(0),
    toDate: localDay(0),
  });
  const runTimes = Array.from({ length: 51 }, () => timeOf(() => calendarRuns(rows).runs.map(toDayRun)));
  tasks.close();
  blocks.close();
  return [
    figure('first read of 90 days, 30,000 rows', primeMs, 'ms'),
    below('longest pause while 90 days are first read', longestPrimeStepMs, 'ms', 50),
    below('snapshot of 30,000 rows after a sync', median(snapshotTimes), 'ms', 30),
    below('follow a sync of 50 tail rows among 30,000', median(pushTimes), 'ms', 0.5),
    below(`runs of a day of ${rows.length} rows`, median(runTimes), 'ms', 5),
  ];
}

function aSpan(index: number): Span {
  const startMs = FIRST_MS + index * ONE_MINUTE_MS;
  return {
    span_id: `00000000-0000-4000-8000-${String(index).padStart(12, '0')}`,
    user_id: USER,
    session_id: null,
    local_date: new Date(startMs).toISOString().slice(0, 10),
    surface_type: 'app',
    surface_identity: 'app:Code#file:1a2b3c',
    app: 'Code',
    tab_id: null,
    surface_title: `module${index}.ts — website`,
    surface_text: `Line ${index} of a page that says something. `.repeat(11),
    first_opened_at: startMs,
    last_active_at: startMs + 50_000,
    active_seconds: 45,
    promoted: false,
  };
}

/** Writes a ledger of at least so many bytes. */
function writeLedger(folder: string, bytes: number): SpanStore {
  const store = new SpanStore({ userDataDir: folder });
  let index = 0;
  for (let written = 0; written < bytes; ) {
    const lines = Array.from({ length: 2000 }, () => `${JSON.stringify(aSpan(index++))}\n`).join('');
    appendFileSync(store.filePath, lines);
    written += Buffer.byteLength(lines);
  }
  return store;
}

function parseByLine(filePath: string): unknown[] {
  const spans: unknown[] = [];
  for (const line of readFileSync(filePath, 'utf8').split('\n')) {
    if (line !== '') spans.push(JSON.parse(line));
  }
  return spans;
}

/** What the engine's read of the last days costs after an append, for each ledger in turn. */
async function readsAfterAppend(stores: readonly SpanStore[]): Promise<number[]> {
  const times = stores.map((): number[] => []);
  const newest = stores.map((store) => store.readAll(Number.POSITIVE_INFINITY).at(-1)!.last_active_at);
  for (let index = 0; index < 301; index++) {
    for (const [which, store] of stores.entries()) {
      const endedMs = newest[which] + index * ONE_MINUTE_MS;
      await store.append({ ...aSpan(index), first_opened_at: endedMs, last_active_at: endedMs });
      times[which].push(timeOf(() => store.readAll(newest[which] - ONE_DAY_MS)));
    }
  }
  return times.map(median);
}

/** How long anything else had to wait at most. */
async function longestPauseMs(run: () => Promise<unknown>): Promise<number> {
  const delays = monitorEventLoopDelay({ resolution: 1 });
  delays.enable();
  await run();
  delays.disable();
  return delays.max / 1e6;
}

async function benchLedger(folder: string) {
  const large = writeLedger(join(folder, 'large'), LEDGER_BYTES);
  const small = writeLedger(join(folder, 'small'), 100_000);
  const cold = compare(
    7,
    () => new SpanStore({ userDataDir: join(folder, 'large') }).readAll(),
    () => parseByLine(large.filePath),
  );
  const pauses: number[] = [];
  for (let run = 0; run < 5; run++) {
    const store = new SpanStore({ userDataDir: join(folder, 'large') });
    pauses.push(await longestPauseMs(() => store.warm()));
  }
  const warmMs = median(pauses);
  const [smallMs, largeMs] = await readsAfterAppend([small, large]);
  const megabytes = Math.round(statSync(large.filePath).size / 1024 / 1024);
  return [
    ratio(`first read of a ${megabytes} MB span ledger`, cold, 1.3),
    atMost('read after an append, large ledger against small', largeMs / smallMs, 'times', 2),
    below('longest pause while the ledger is read ahead', warmMs, 'ms', 50),
  ];
}

export async function benchStores() {
  const folder = mkdtempSync(join(tmpdir(), 'bench-stores-'));
  try {
    return [
      benchSync(folder),
      ...benchHistory(join(folder, 'history')),
      ...(await benchReading(join(folder, 'reading'))),
      ...(await benchLedger(folder)),
    ];
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}
