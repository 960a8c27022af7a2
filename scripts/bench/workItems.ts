import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { ONE_DAY_MS, ONE_MINUTE_MS, TICKET_SOURCES } from '@workmosaic/shared';
import { TaskEventStore } from '../../src/stats/index.ts';
import { poolOf } from '../../src/workItems/candidatePool.ts';
import type { LinkRequest } from '../../src/workItems/links/linkClient.ts';
import { createLinkLedger } from '../../src/workItems/links/linkLedger.ts';
import { LinkRunner } from '../../src/workItems/links/linkRunner.ts';
import type { Ticket } from '../../src/workItems/ticket.ts';
import { below, figure, medianMs, timeOf } from '../tools/benchFigures.ts';

const NOW_MS = Date.parse('2026-03-13T18:00:00Z');
const USER = 'ada';
/** As on a day of many short tasks. */
const ROWS_PER_DAY = 110;

const snapshots = (count: number) =>
  TICKET_SOURCES.map((source) => ({
    source,
    items: Array.from(
      { length: count / TICKET_SOURCES.length },
      (_, index): Ticket => ({
        ref: `${source}:${((index * 2_654_435_761) % 2 ** 32).toString(16)}`,
        key: `KEY-${index}`,
        url: `https://tracker.example/${index}`,
        title: `Make the part number ${index} of the program work`,
        digest: index % 2 ? 'What is wrong, and how it shows. '.repeat(7) : '',
        status: 'Open',
        status_cat: index % 10 ? 'todo' : 'done',
        assignee: null,
        parent_key: null,
        updated_at: NOW_MS - ((index * 7919) % 10_007) * ONE_MINUTE_MS,
        resolved_at: null,
      }),
    ),
  }));

export async function benchPool() {
  const given = snapshots(5000);
  const build = () => poolOf(USER, given, {});
  return [
    figure('pool from 5,000 items, the first time', timeOf(build), 'ms'),
    below('pool from 5,000 items', medianMs(build, 21), 'ms', 20),
  ];
}

function fillHistory(store: TaskEventStore, days: number): void {
  for (let day = 1; day <= days; day++) {
    const freezeRows = Array.from({ length: ROWS_PER_DAY }, (_, index) => {
      const start = new Date(NOW_MS - day * ONE_DAY_MS + index * 4 * ONE_MINUTE_MS).toISOString();
      return {
        id: `${day}-${index}`,
        user_id: USER,
        occurred_at: start,
        title: `Task ${index % 23}`,
        active_seconds: 200,
        source: 'inferred',
        session_id: `session-${day}-${index % 23}`,
        local_date: start.slice(0, 10),
        surfaces: ['app:Code', 'https://docs.example.com/plan'],
      };
    });
    store.syncTimeline({ userId: USER, freezeRows });
  }
  const activity = Array.from({ length: 8 }, (_, index) => ({
    url: `https://docs.example.com/page/${index}`,
    title: `Page ${index} of the plan`,
    seconds: 25,
  }));
  store.withHandle((db) => db.prepare('UPDATE task_events SET activity = ?').run(JSON.stringify(activity)));
  // What earlier drains have left of the days behind the horizon.
  store.withHandle((db) =>
    db.exec(`
      INSERT INTO work_item_links SELECT user_id, local_date, id, 'jira:1', 'KEY-1', NULL, session_id, 'model', 'linked', 0
        FROM task_events WHERE local_date < '2026-02-26';
      INSERT INTO work_item_judgments SELECT DISTINCT scope_user_id, group_key, '', 0, 5, item_ref FROM work_item_links`),
  );
}

/** The longest stretch between two turns of the event loop. */
async function longestHoldMs(run: () => Promise<void>): Promise<number> {
  // What the preparation has left pending is not the drain's.
  await nextTurn();
  await nextTurn();
  let [longestMs, lastMs, isRunning] = [0, performance.now(), true];
  const running = run().finally(() => {
    isRunning = false;
  });
  do {
    await nextTurn();
    longestMs = Math.max(longestMs, performance.now() - lastMs);
    lastMs = performance.now();
  } while (isRunning);
  await running;
  return longestMs;
}

/** The longest pause of a first drain, which sweeps and links everything, and that of the next drain. */
async function drainPausesMs(historyDays: number): Promise<number[]> {
  const folder = mkdtempSync(join(tmpdir(), 'bench-work-items-'));
  const store = new TaskEventStore({ userDataDir: folder });
  try {
    fillHistory(store, historyDays);
    store.checkpoint();
    const pool = poolOf(USER, snapshots(200), {});
    async function invoke(request: LinkRequest) {
      const { groups }: LinkRequest = JSON.parse(JSON.stringify(request));
      await nextTurn();
      return { links: groups.map(({ group_id }) => ({ group_id, ref: pool.items[0].ref })) };
    }
    const runner = new LinkRunner({
      taskEventStore: store,
      ledger: createLinkLedger((use) => store.withHandle(use)),
      client: { invoke },
      getPool: () => pool,
      currentUserId: () => USER,
      logger: { log: () => undefined },
      now: () => NOW_MS,
    });
    const holdMs = () => longestHoldMs(() => runner.drain(USER));
    return [await holdMs(), await holdMs()];
  } finally {
    store.close();
    rmSync(folder, { recursive: true, force: true });
  }
}

export async function benchDrain() {
  const [weekMs] = await drainPausesMs(7);
  const [sweepMs, laterMs] = await drainPausesMs(400);
  return [
    below(`longest pause of a drain over a week, ${7 * ROWS_PER_DAY} rows`, weekMs, 'ms', 50),
    below('longest pause of a drain with 400 linked days stored', laterMs, 'ms', 50),
    below("the same for the day's first, which sweeps them", sweepMs, 'ms', 50),
  ];
}
