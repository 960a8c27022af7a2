import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { BlockStore } from '../stats/blockStore.ts';
import { TaskEventStore } from '../stats/taskEventStore.ts';
import { type SqliteDatabase, sqliteEngine } from './sqliteEngine.ts';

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

afterEach(() => rmSync(userDataDir, { recursive: true, force: true }));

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

it('writes into nobody’s file after a close that found it locked', () => {
  const holder = lockBlocksOf('ann');
  const store = new BlockStore({ userDataDir, engine });
  store.ensureUser('ann');
  store.close();
  holder.close();
  expect(store.setMeta('key', 'value')).toEqual({ success: false, error: 'sqlite_unavailable' });
});
