import {
  copyFileSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { removeFolder } from '../../scripts/tools/removeFolder.ts';
import { BlockStore } from '../stats/blockStore.ts';
import { TaskEventStore } from '../stats/taskEventStore.ts';
import { type SqliteDatabase, sqliteEngine } from './sqliteEngine.ts';
import { damageIndex } from './testing/damageIndex.ts';
import { FileServer } from './testing/fileServer.ts';

const DB = sqliteEngine()!;

let userDataDir: string;
/** Connections that would have waited for a lock. */
let patientOpens: number;

const engine = class extends DB {
  constructor(filePath: string, options?: { readonly?: boolean; timeout?: number }) {
    if (options?.timeout !== 0) patientOpens += 1;
    super(filePath, { ...options, timeout: 0 });
  }
};

beforeEach(() => {
  userDataDir = mkdtempSync(join(tmpdir(), 'locked-'));
  patientOpens = 0;
  vi.spyOn(console, 'error').mockImplementation(() => {});
});

// Windows waits for the end of a check.
afterEach(() => removeFolder(userDataDir));

function lock(filePath: string): SqliteDatabase {
  return new DB(filePath).exec('PRAGMA locking_mode = EXCLUSIVE; BEGIN EXCLUSIVE');
}

function lockBlocksOf(userId: string): SqliteDatabase {
  const store = new BlockStore({ userDataDir });
  store.ensureUser(userId);
  store.close();
  return lock(store.fileFor(userId)!);
}

it('waits for a locked timeline once, says so once, and writes again when it is free', () => {
  const before = new TaskEventStore({ userDataDir });
  before.seedWatermark('ann', 5);
  before.close();
  const holder = lock(before.filePath);
  const store = new TaskEventStore({ userDataDir, engine });
  patientOpens = 0;
  expect(store.syncTimeline({ userId: 'ann' })).toEqual({ success: false, error: 'sqlite_unavailable' });
  expect(store.health().degraded).toEqual({ phase: 'open', corrupt: false, after: null });
  expect(patientOpens).toBe(0);
  expect(console.error).toHaveBeenCalledOnce();

  holder.close();
  expect(store.syncTimeline({ userId: 'ann', watermarkMs: 6 })).toMatchObject({ watermarkAdvanced: true });
  expect(store.withHandle((db) => db.pragma('busy_timeout', { simple: true }))).toMatchObject({ data: 5000 });
  store.close();
  expect(readdirSync(userDataDir)).toEqual(['task-events.sqlite']);
});

it('does the same with a person’s blocks', () => {
  const holder = lockBlocksOf('ann');
  const store = new BlockStore({ userDataDir, engine });
  store.ensureUser('ann');
  patientOpens = 0;
  expect([store.ensureUser('ann'), patientOpens]).toEqual([false, 0]);
  expect(console.error).toHaveBeenCalledOnce();
  holder.close();
  expect(store.ensureUser('ann')).toBe(true);
  store.close();
});

it('keeps blocks and unblocks for a file that isn’t open, though the program ends before it is', () => {
  const holder = lockBlocksOf('ann');
  const store = new BlockStore({ userDataDir, engine });
  store.ensureUser('ann');
  const unblock = { localDate: '2026-03-10', dailyQuota: 5 };
  const block = { id: 'b', occurred_at: '2026-03-10T09:00:00.000Z', local_date: '2026-03-10', source: 'ai' };
  expect(store.noteUnblock(unblock)).toEqual({ success: true, unblocksUsed: null });
  expect(store.insertBlock(block)).toEqual({ success: true, changed: 1 });
  store.close();
  const kept = join(userDataDir, 'blocks', 'ann.sqlite.waiting.jsonl');
  const lines = readFileSync(kept);
  holder.close();

  for (const left of [lines, lines]) {
    // A process that is killed before it has removed them leaves the lines to the next one.
    writeFileSync(kept, left);
    const next = new BlockStore({ userDataDir });
    next.ensureUser('ann');
    expect([next.countUnblocks('2026-03-10'), next.countAll().data]).toEqual([1, 1]);
    next.close();
  }
  expect(readdirSync(join(userDataDir, 'blocks'))).toEqual(['ann.sqlite']);
});

it('writes into nobody’s file after a close that found it locked', () => {
  const holder = lockBlocksOf('ann');
  const store = new BlockStore({ userDataDir, engine });
  store.ensureUser('ann');
  store.close();
  holder.close();
  expect(store.setMeta('key', 'value')).toEqual({ success: false, error: 'sqlite_unavailable' });
});

describe('on a file server', () => {
  it('opens without the log that needs shared memory, also a file that has one from elsewhere', () => {
    const local = new TaskEventStore({ userDataDir });
    local.seedWatermark('ann', 5);
    const files = ['', '-wal'].map((suffix) => local.filePath + suffix);
    const left = files.map((file) => readFileSync(file));
    local.close();
    for (const [at, file] of files.entries()) writeFileSync(file, left[at]);

    const store = new TaskEventStore({ userDataDir, engine: new FileServer().engine });
    expect([store.getWatermark('ann'), store.raiseWatermark('ann', 6).success]).toEqual([5, true]);
    expect(store.withHandle((db) => db.pragma('journal_mode', { simple: true }))).toMatchObject({
      data: 'delete',
    });
    // Other processes read the file meanwhile.
    const reader = new DB(store.filePath, { readonly: true });
    expect(reader.prepare('SELECT watermark_ms FROM timeline_watermark').pluck().get()).toBe(6);
    reader.close();
    store.close();
    expect(readdirSync(userDataDir)).toEqual(['task-events.sqlite']);
  });

  // Windows replaces no file that is open.
  it.skipIf(process.platform === 'win32')(
    'goes on in the file that a backup has put in its place',
    async () => {
      const store = new TaskEventStore({ userDataDir, engine: new FileServer().engine });
      store.seedWatermark('ann', 5);
      const copy = `${store.filePath}.copy`;
      copyFileSync(store.filePath, copy);
      renameSync(copy, store.filePath);
      store.raiseWatermark('ann', 6);
      await Promise.resolve();
      expect([store.raiseWatermark('ann', 7).success, store.getWatermark('ann')]).toEqual([true, 7]);
      store.close();
    },
  );

  it.each(['SQLITE_BUSY', 'SQLITE_READONLY_DIRECTORY'])(
    'goes on once the server is back, also where what was open fails with %s',
    async (fault) => {
      const server = new FileServer(fault);
      const store = new TaskEventStore({ userDataDir, engine: server.engine });
      store.seedWatermark('ann', 5);
      server.comeBack();
      expect(store.getWatermark('ann')).toBeNull();
      await Promise.resolve();
      expect([store.getWatermark('ann'), store.raiseWatermark('ann', 6).success]).toEqual([5, true]);
      store.close();
    },
  );

  it('goes on once the server is back, and hardly asks one that takes long to answer', async () => {
    const server = new FileServer();
    const store = new TaskEventStore({ userDataDir, engine: server.engine });
    store.seedWatermark('ann', 5);
    server.isAway = true;
    const raise = async (watermarkMs: number) => {
      await Promise.resolve();
      return store.raiseWatermark('ann', watermarkMs).success;
    };
    expect([await raise(6), await raise(7)]).toEqual([false, false]);
    server.comeBack();
    expect([await raise(8), store.getWatermark('ann')]).toEqual([true, 8]);

    vi.useFakeTimers({ toFake: ['performance'] });
    try {
      server.isAway = true;
      const search = vi.fn(() => void vi.advanceTimersByTime(30_000));
      server.onSearch = search;
      await raise(9);
      await raise(9);
      const before = search.mock.calls.length;
      for (let tries = 0; tries < 10; tries++) await raise(9);
      expect(before).toBeGreaterThan(0);
      expect(search).toHaveBeenCalledTimes(before);
      server.comeBack();
      expect(await raise(9)).toBe(false);
      vi.advanceTimersByTime(30 * 60_000);
      expect(await raise(9)).toBe(true);
    } finally {
      vi.useRealTimers();
    }
    store.close();
  });
});

describe('a large store', () => {
  const ROWS = 10;
  const UNMARKED = new Date(1_800_000_000_123);
  const everything = { userId: 'ann', fromIso: '0', toIso: '9' };
  const rowsOf = (store: TaskEventStore) => store.selectRange(everything);

  /** As a killed process leaves it: the newest row stands in the log alone. */
  function leaveKilled(): void {
    const store = new TaskEventStore({ userDataDir });
    const aRow = (id: number) => ({
      id: `row-${id}`,
      user_id: 'ann',
      occurred_at: `2026-03-10T09:0${id}:00.000Z`,
      title: 'Plan',
      source: 'inferred',
      evidence: 'x'.repeat(1024 * 1024),
    });
    for (let id = 1; id < ROWS; id++) store.insert(aRow(id));
    store.checkpoint();
    store.insert({ ...aRow(0), evidence: null });
    const files = ['', '-wal'].map((suffix) => store.filePath + suffix);
    const left = files.map((file) => readFileSync(file));
    store.close();
    for (const [at, file] of files.entries()) writeFileSync(file, left[at]);
  }

  it('is no empty one while it is checked, and after a clean end opens at once', async () => {
    leaveKilled();
    const store = new TaskEventStore({ userDataDir });
    expect(rowsOf(store)).toEqual({ data: [], error: { message: 'sqlite_unavailable' } });
    expect(store.seedWatermark('ann', 1)).toMatchObject({ success: false });
    await store.opened();
    expect(rowsOf(store).data).toHaveLength(ROWS);
    store.close();

    const next = new TaskEventStore({ userDataDir });
    expect(rowsOf(next).data).toHaveLength(ROWS);
    next.close();
    // As a version before this one left it.
    utimesSync(next.filePath, new Date(), UNMARKED);
    const upgraded = new TaskEventStore({ userDataDir });
    expect(rowsOf(upgraded).data).toHaveLength(ROWS);
    upgraded.seedWatermark('ann', 1);
    upgraded.close();
    // The check wasn't over.
    const again = new TaskEventStore({ userDataDir });
    expect([rowsOf(again).data.length, again.getWatermark('ann')]).toEqual([ROWS, 1]);
    again.close();
  });

  it.each([
    {
      what: 'a statement meets the damage',
      damage: (page: Buffer) => page.fill(0x41),
      changedAt: new Date(1_800_000_000_000),
      first: { data: [], error: { message: expect.stringContaining('malformed') } },
    },
    {
      what: 'only the check afterwards finds it',
      damage: (page: Buffer) => page.writeUInt16BE(3, 3),
      changedAt: UNMARKED,
      first: { data: [{}, {}, {}], error: null },
    },
  ])('is mended in use, and never written to, when $what', async ({ damage, changedAt, first }) => {
    leaveKilled();
    const before = new TaskEventStore({ userDataDir });
    await before.opened();
    before.close();
    // It names the ten rows on a single page.
    const index = 'task_events_user_occurred_idx';
    const damaged = damageIndex(before.filePath, { index, damage, changedAt });

    const store = new TaskEventStore({ userDataDir });
    store.seedWatermark('ann', 1);
    expect(rowsOf(store)).toMatchObject(first);
    await vi.waitFor(() => expect(store.health()).toMatchObject({ ok: true, recoveredAfter: 'all' }), 20_000);
    expect(rowsOf(store).data).toHaveLength(ROWS);
    store.close();
    const [aside] = readdirSync(userDataDir).filter((name) => name.startsWith('corrupt-quarantine-'));
    expect(readFileSync(join(userDataDir, aside, 'task-events.sqlite')).equals(damaged)).toBe(true);
  });
});
