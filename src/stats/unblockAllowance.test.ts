import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { sqliteEngine } from '../storage/index.ts';
import { BlockStore } from './blockStore.ts';
import { projectBlocksLeft, sessionBlockStore } from './unblockAllowance.ts';

const HALF_PAST_ELEVEN = Date.parse('2026-03-10T23:30:00.000Z');

let folder: string;
let store: BlockStore;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'allowance-'));
  store = new BlockStore({ userDataDir: folder });
});

afterEach(() => {
  store.close();
  rmSync(folder, { recursive: true, force: true });
});

const signedIn = (id: string | undefined) => ({ getSession: () => (id ? { user: { id } } : null) });

it.each([
  { used: 0, settings: { daily_quota: 5, timezone: 'UTC' }, left: 5 },
  { used: 3, settings: { daily_quota: 5, timezone: 'UTC' }, left: 2 },
  { used: 3, settings: { daily_quota: 5, timezone: 'Europe/Helsinki' }, left: 5 },
  { used: 7, settings: { daily_quota: 5, timezone: 'UTC' }, left: 0 },
  { used: 1, settings: { daily_quota: 'many' as never, timezone: 'UTC' }, left: 4 },
])('after $used unblocks on the tenth, $settings leave $left', ({ used, settings, left }) => {
  store.ensureUser('ann');
  for (let index = 0; index < used; index++) store.noteUnblock({ localDate: '2026-03-10', dailyQuota: 10 });
  expect(projectBlocksLeft(store, settings, () => HALF_PAST_ELEVEN)).toBe(left);
});

it('asks the file of whoever is signed in now', () => {
  store.ensureUser('ann');
  store.noteUnblock({ localDate: '2026-03-10', dailyQuota: 5 });
  expect(sessionBlockStore(store, signedIn('ben'))?.getUserId()).toBe('ben');
  for (const id of [undefined, 'a/b']) expect(sessionBlockStore(store, signedIn(id))).toBeNull();
  expect([sessionBlockStore(null, signedIn('ann')), projectBlocksLeft(null, {})]).toEqual([null, null]);
});

it('knows of no allowance while the ledger can’t be read', () => {
  store.ensureUser('ann');
  store.noteUnblock({ localDate: '2026-03-10', dailyQuota: 5 });
  const file = readdirSync(folder, { recursive: true, encoding: 'utf8' }).find((name) =>
    /\.sqlite$/.test(name),
  )!;
  const db = new (sqliteEngine()!)(join(folder, file));
  db.exec('ALTER TABLE unblock_days RENAME TO moved');
  db.close();
  expect(projectBlocksLeft(store, { daily_quota: 5, timezone: 'UTC' }, () => HALF_PAST_ELEVEN)).toBeNull();
});
