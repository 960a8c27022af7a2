import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { TaskEventRow } from '../bridge/storeRows.ts';
import * as appErrors from '../utils/appErrorsLogger.ts';
import { BlockStore } from './blockStore.ts';
import { StatsCache, TASK_ROW_CAP } from './statsCache.ts';
import { TaskEventStore } from './taskEventStore.ts';
import { aBlock } from './testing/aBlock.ts';

const NOW = Date.parse('2026-03-10T12:00:00.000Z');
const TODAY = '2026-03-10';
const MINUTE = 60_000;

let folder: string;
let tasks: TaskEventStore;
let blocks: BlockStore;
let cache: StatsCache;
/** The checks of the session that wait for their answer. */
let checks: ((isValid: boolean | Promise<boolean>) => void)[];
let sessionUser: string | null;
/** So many reads from now on fail. */
let failures: number;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'stats-'));
  tasks = new TaskEventStore({ userDataDir: folder });
  blocks = new BlockStore({ userDataDir: folder });
  checks = [];
  sessionUser = 'ann';
  failures = 0;
  const busy = () => ({ data: [], error: { message: 'busy' } });
  cache = new StatsCache({
    authManager: {
      ensureValidToken: () => new Promise((answer) => checks.push(answer)),
      getSession: () => (sessionUser === null ? null : { user: { id: sessionUser } }),
    },
    taskEventStore: {
      selectHotWindow: (query) => (failures-- > 0 ? busy() : tasks.selectHotWindow(query)),
      selectRange: (query) => (failures-- > 0 ? busy() : tasks.selectRange(query)),
      selectPage: (query) => tasks.selectPage(query),
    },
    blockStore: blocks,
    getTimezone: () => 'Europe/Berlin',
    now: () => NOW,
  });
  vi.spyOn(appErrors, 'logAppError').mockImplementation(() => {});
});

afterEach(() => {
  tasks.close();
  blocks.close();
  rmSync(folder, { recursive: true, force: true });
});

const aTask = (id: string, minutesAgo: number, more: Partial<TaskEventRow> = {}): TaskEventRow => ({
  id,
  user_id: 'ann',
  occurred_at: new Date(NOW - minutesAgo * MINUTE).toISOString(),
  title: `Task ${id}`,
  duration_minutes: 1,
  active_seconds: 60,
  source: 'inferred',
  inference_window: null,
  session_id: null,
  local_date: TODAY,
  surfaces: null,
  evidence: null,
  settled: 1,
  description: null,
  activity: null,
  ...more,
});

/** Lets a request through whose session is checked once. */
async function answered<Answer>(request: Promise<Answer>, isValid = true): Promise<Answer> {
  for (const answer of checks.splice(0)) answer(isValid);
  return request;
}

const ids = (rows: readonly { id: string }[]) => rows.map(({ id }) => id).join(' ');

it('shows the stores as they are, whatever writes, failures and switches of account cross a prime', async () => {
  let seed = 11;
  const below = (limit: number) => {
    seed = (seed * 48_271) % 2_147_483_647;
    return seed % limit;
  };
  let made = 0;
  const tails = new Map<string, TaskEventRow[]>([
    ['ann', []],
    ['ben', []],
  ]);
  /** Writers tell the cache a moment after they wrote. A prime can go on in between, but nothing else. */
  const write = async <Result>(commit: () => Result, tell: (result: Result) => void) => {
    const result = commit();
    if (below(2) === 0) checks.shift()?.(below(4) > 0);
    for (let wait = below(9); wait > 0; wait--) await null;
    tell(result);
  };
  const nextTask = (userId: string, more: Partial<TaskEventRow>) => {
    made += 1;
    // Spread over the whole window, which is read in several turns.
    return aTask(`t${made}`, 129_000 - made * 40, { user_id: userId, ...more });
  };
  const sync = (userId: string) => {
    const open = tails.get(userId)!;
    const frozen = open.splice(0, below(3)).map((row) => ({ ...row, settled: 1 }));
    if (below(2)) open.push(nextTask(userId, { settled: 0 }));
    const tailRows = open.map((row) => ({ ...row, title: `Derived ${made}` }));
    return write(
      () => tasks.syncTimeline({ userId, freezeRows: frozen, tailRows }),
      (result) => {
        if (!result.success) throw new Error(result.error);
        for (const row of frozen) if (result.freezeInserted.includes(row.id)) cache.appendTaskEvent(row);
        cache.replaceTaskTail(userId, tailRows);
      },
    );
  };
  const block = (userId: string) => {
    blocks.ensureUser(userId);
    // Some are sent again.
    const row = aBlock(`${userId}-${below(500)}`, { occurred_at: new Date(NOW - MINUTE).toISOString() });
    return write(
      () => blocks.insertBlock(row),
      (result) => {
        if (!result.success || result.changed === 0) return;
        cache.appendBlockEvent(row);
        cache.incrementLifetime();
      },
    );
  };
  const unblock = (userId: string) => {
    blocks.ensureUser(userId);
    const localDate = `2026-03-0${1 + below(3)}`;
    return write(
      () => blocks.noteUnblock({ localDate, dailyQuota: 5 }),
      (result) =>
        result.success &&
        cache.upsertUnblockDay({
          local_date: localDate,
          unblocks_used: result.unblocksUsed!,
          daily_quota: 5,
        }),
    );
  };
  const stored = (userId: string) => tasks.selectHotWindow({ userId, sinceIso: '0', limit: 99_999 }).data;
  const rename = (userId: string) => {
    const rows = stored(userId);
    if (rows.length === 0) return;
    const row = rows[below(rows.length)];
    const request = { userId, ids: [row.id] };
    return write(
      () => {
        tasks.renameRows({ ...request, title: `Renamed ${made}` });
        return tasks.selectByIds(request).data;
      },
      (rows) => {
        for (const renamed of rows) cache.appendTaskEvent(renamed);
      },
    );
  };
  const addOrDelete = (userId: string) => {
    const own = stored(userId).find(({ source }) => source === 'user');
    const added = nextTask(userId, { source: 'user' });
    if (own) {
      return write(
        () => tasks.deleteUserRows({ userId, ids: [own.id] }),
        () => cache.removeTaskEvent(own),
      );
    } else {
      return write(
        () => tasks.insert(added),
        () => cache.appendTaskEvent(added),
      );
    }
  };
  const switchAccount = () => {
    sessionUser = sessionUser === 'ann' ? 'ben' : 'ann';
    cache.clear();
  };

  let primedRounds = 0;
  for (let round = 0; round < 250; round++) {
    for (let step = below(40); step >= 0; step--) {
      const userId = sessionUser!;
      const action = below(12);
      if (action < 2) cache.prime().catch(() => {});
      else if (action < 4) checks.shift()?.(below(4) > 0);
      else if (action < 6) await sync(userId);
      else if (action === 6) await block(userId);
      else if (action === 7) await unblock(userId);
      else if (action === 8) await rename(userId);
      else if (action === 9) await addOrDelete(userId);
      else if (action === 10) failures = 1;
      else if (below(3) === 0) switchAccount();
      if (below(3) > 0) await new Promise(setImmediate);
    }
    failures = 0;
    if (cache.isPrimed) primedRounds += 1;
    while (!cache.isPrimed) {
      cache.prime().catch(() => {});
      checks.shift()?.(true);
      // Ninety days take many turns to read.
      if (below(3) === 0) await [sync, rename, addOrDelete][below(3)](sessionUser!);
      await new Promise(setImmediate);
    }

    const userId = sessionUser!;
    blocks.ensureUser(userId);
    const { taskEvents, blockEvents, unblockDays, lifetimeCount } = cache.getSnapshot();
    const look = (rows: TaskEventRow[]) =>
      rows.map(({ id, title, settled }) => `${id} ${title} ${settled}`).sort();
    expect(look(taskEvents), `tasks of round ${round}`).toEqual(look(stored(userId)));
    expect(blockEvents.map(({ id }) => id).sort()).toEqual(
      blocks
        .selectHotWindow({ sinceIso: '0' })
        .data.map(({ id }) => id)
        .sort(),
    );
    expect(unblockDays).toEqual(blocks.selectUnblockDays({ fromDate: '0', toDate: '9' }).data);
    expect(lifetimeCount, `count of round ${round}`).toBe(blocks.countAll().data);
  }
  expect(primedRounds).toBeGreaterThan(50);
}, 180_000);

describe('priming', () => {
  it('happens once for all who ask, and not without a session', async () => {
    tasks.insert(aTask('a', 1));
    await answered(cache.prime(), false);
    expect(cache.isPrimed).toBe(false);
    expect(appErrors.logAppError).toHaveBeenCalledWith('stats_prime_blocked', {
      reason: 'not_authenticated',
    });
    const both = [cache.prime(), cache.prime()];
    expect(checks).toHaveLength(1);
    await answered(Promise.all(both));
    expect([cache.isPrimed, ids(cache.getSnapshot().taskEvents)]).toEqual([true, 'a']);
  });

  it('fails when a store cannot be read', async () => {
    failures = 1;
    await expect(answered(cache.prime())).rejects.toThrow('prime task_events: busy');
    const props = { leg: 'task_events_sqlite', message: 'busy' };
    expect(appErrors.logAppError).toHaveBeenCalledWith('stats_prime_failed', props);
  });

  it('is tried anew after the look at the session failed', async () => {
    const failed = cache.prime();
    checks.shift()?.(Promise.reject(new Error('no keychain')));
    await expect(failed).rejects.toThrow('no keychain');
    await answered(cache.prime());
    expect(cache.isPrimed).toBe(true);
  });

  it('shows nothing of a person who has left, cleared or not', async () => {
    tasks.insert(aTask('a', 1));
    await answered(cache.prime());
    sessionUser = 'ben';
    expect(cache.getSnapshot()).toMatchObject({ taskEvents: [], isPrimed: false });
    sessionUser = null;
    expect(cache.getSnapshot().taskEvents).toEqual([]);
  });
});

describe('a primed cache', () => {
  const rows = () => ids(cache.getSnapshot().taskEvents);

  it('keeps the order of the rows while they change', async () => {
    tasks.syncTimeline({
      userId: 'ann',
      freezeRows: [aTask('a', 9), aTask('b', 8)],
      tailRows: [aTask('c', 7)],
    });
    await answered(cache.prime());
    cache.appendTaskEvent(aTask('b', 8, { title: 'Renamed' }));
    expect([rows(), cache.getSnapshot().taskEvents[1].title]).toEqual(['c b a', 'Renamed']);
    cache.appendTaskEvent(aTask('c', 7));
    cache.replaceTaskTail('ann', [
      aTask('c', 7, { settled: 0 }),
      aTask('d', 5, { settled: 0 }),
      aTask('e', 4, { settled: 0 }),
    ]);
    expect([rows(), cache.getSnapshot().taskEvents[2].settled]).toEqual(['e d c b a', 1]);
    cache.replaceTaskTail('ann', []);
    cache.removeTaskEvent(aTask('a', 9));
    expect(rows()).toBe('c b');
    cache.appendTaskEvent(aTask('long-ago', 200_000));
    cache.replaceTaskTail('ann', [aTask('f', 1, { settled: 0 })]);
    expect(rows()).toBe('f c b long-ago');
  });

  it('drops the oldest rows at the cap, and says so', async () => {
    const many = Array.from({ length: TASK_ROW_CAP }, (_, index) => aTask(`r${index}`, index + 1));
    tasks.syncTimeline({ userId: 'ann', freezeRows: many });
    await answered(cache.prime());
    const told = (reason: string, window_rows: number) =>
      expect(appErrors.logAppError).toHaveBeenLastCalledWith('stats_task_window_truncated', {
        reason,
        cap: TASK_ROW_CAP,
        window_rows,
        oldest_kept: TODAY,
      });
    told('prime', TASK_ROW_CAP);
    cache.appendTaskEvent(aTask('new', 0));
    told('append', TASK_ROW_CAP + 1);
    const { taskEvents } = cache.getSnapshot();
    expect([taskEvents.length, taskEvents[0].id, taskEvents.at(-1)?.id]).toEqual([
      TASK_ROW_CAP,
      'new',
      'r29998',
    ]);
  });

  it('holds the newest ninety days of unblocks', async () => {
    await answered(cache.prime());
    const day = (index: number) => new Date(NOW - index * 1440 * MINUTE).toISOString().slice(0, 10);
    const note = (index: number) =>
      cache.upsertUnblockDay({ local_date: day(index), unblocks_used: 1, daily_quota: 5 });
    for (let index = 95; index >= 0; index--) note(index);
    note(93);
    const { unblockDays } = cache.getSnapshot();
    expect([unblockDays.length, unblockDays[0].local_date, unblockDays[89].local_date]).toEqual([
      90,
      day(0),
      day(89),
    ]);
  });
});

describe('older months', () => {
  const february = { from: '2026-01-31T23:00:00.000Z', to: '2026-02-28T23:00:00.000Z', cacheKey: '2026-02' };
  const read = (range: { from: string; to: string; cacheKey?: string } = february) =>
    answered(cache.fetchRange(range));

  it('are kept until one of their rows changes', async () => {
    blocks.ensureUser('ann');
    for (const localDate of ['2026-01-31', '2026-02-01', '2026-02-28', '2026-03-01']) {
      blocks.noteUnblock({ localDate, dailyQuota: 5 });
    }
    failures = 1;
    expect((await read()).error).toBe('busy');
    const first = await read();
    expect(first.unblockDays.map(({ local_date }) => local_date)).toEqual(['2026-02-28', '2026-02-01']);
    expect(await read()).toBe(first);
    let primed: Promise<void> | undefined;
    const changes = [
      () => cache.upsertUnblockDay({ local_date: '2026-02-03', unblocks_used: 1, daily_quota: 5 }),
      () =>
        cache.removeTaskEvent(aTask('a', 1, { local_date: null, occurred_at: '2026-02-03T09:00:00.000Z' })),
      () => cache.replaceTaskTail('ann', [aTask('a', 1, { local_date: '2026-02-28' })]),
      () => cache.appendTaskEvent(aTask('a', 1, { local_date: '2026-02-28' })),
      () => {
        primed = cache.prime();
      },
    ];
    for (const [index, change] of changes.entries()) {
      const before = await read();
      change();
      expect((await read()) === before).toBe(index === changes.length - 1);
    }
    await primed;
  });

  it('are forgotten for other months, and for another person', async () => {
    const first = await read();
    for (let month = 1; month <= 11; month++) await read({ ...february, cacheKey: `2025-${month}` });
    expect(await read()).toBe(first);
    await read({ ...february, cacheKey: '2025-12' });
    expect(await read()).toBe(first);
    sessionUser = 'ben';
    expect(await read()).not.toBe(first);
  });

  it('are read page by page, too', async () => {
    tasks.syncTimeline({ userId: 'ann', freezeRows: [aTask('a', 3), aTask('b', 2), aTask('c', 1)] });
    const before = aTask('c', 1).occurred_at;
    const page = await answered(cache.fetchPage({ table: 'task_events', before, limit: 1 }));
    expect(page).toMatchObject({ rows: [{ id: 'b' }], error: null });
    expect(await cache.fetchPage({ table: 'blocks', before })).toEqual({
      rows: [],
      error: 'invalid table: blocks',
    });
    expect(await answered(cache.fetchPage({ table: 'block_events', before }), false)).toEqual({
      rows: [],
      error: 'not_authenticated',
    });
  });
});

it('gives the timeline in parts that leave nothing out, until nothing has changed', async () => {
  const freezeRows = Array.from({ length: 2000 }, (_, index) =>
    aTask(`r${index}`, 60 * Math.floor(index / 3)),
  );
  tasks.syncTimeline({ userId: 'ann', freezeRows });
  const since = new Date(NOW - 3 * 60 * MINUTE).toISOString();
  const newest = await answered(cache.fetchTimelinePart({ since }));
  const read = [...(newest.taskEvents ?? [])];
  expect(read).toHaveLength(12);
  let part = newest;
  for (let parts = 1; part.hasOlder && parts < 9; parts++) {
    part = await answered(cache.fetchTimelinePart({ before: part.since }));
    read.push(...(part.taskEvents ?? []));
  }
  expect(new Set(read.map(({ id }) => id)).size).toBe(freezeRows.length);
  expect(read).toHaveLength(freezeRows.length);

  const { revision } = newest;
  const again = () => answered(cache.fetchTimelinePart({ since, revision }));
  expect(await again()).toEqual({ isPrimed: true, revision, isUnchanged: true });
  cache.appendTaskEvent(aTask('new', 0));
  expect((await again()).taskEvents).toHaveLength(12);
});
