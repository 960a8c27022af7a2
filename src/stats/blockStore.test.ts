import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import type { BlockRow } from '../bridge/storeRows.ts';
import { isPrivate } from '../utils/testing/isPrivate.ts';
import { BlockStore, type NewBlockRow } from './blockStore.ts';

let folder: string;
let store: BlockStore;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'blocks-'));
  store = new BlockStore({ userDataDir: folder });
  store.ensureUser('ann');
});

afterEach(() => {
  store.close();
  rmSync(folder, { recursive: true, force: true });
});

const aBlock = (id: string, more: Partial<BlockRow> = {}): NewBlockRow => ({
  id,
  occurred_at: `2026-03-10T09:00:0${id.length}.000Z`,
  local_date: '2026-03-10',
  source: 'text',
  app_name: 'Chess',
  ...more,
});

const everything = { fromIso: '0', toIso: '9' };
const ids = ({ data }: { data: BlockRow[] }) => data.map(({ id }) => id);

it('keeps each person in a private file of their own', () => {
  expect([store.ensureUser('../ben'), store.ensureUser('b'.repeat(129)), store.fileFor('a/b')]).toEqual([
    false,
    false,
    null,
  ]);
  expect([store.getUserId(), store.ensureUser(''), store.ensureUser(null)]).toEqual(['ann', true, true]);
  store.insertBlock(aBlock('a', { confidence: 'high' as never }));
  store.ensureUser('ben');
  expect(ids(store.selectRange(everything))).toEqual([]);
  store.ensureUser('ann');
  expect(store.selectRange(everything).data).toEqual([
    {
      ...aBlock('a'),
      url: null,
      page_title: null,
      reason: null,
      confidence: null,
      active_task_title: null,
      device_id: null,
    },
  ]);
  expect([store.filePath!, dirname(store.filePath!)].every(isPrivate)).toBe(true);
});

it('adds a batch whole or not at all', () => {
  const batch = [aBlock('a'), aBlock('bb'), aBlock('ccc')];
  expect(store.insertBlocks(batch.with(1, { ...batch[1], source: '' }))).toEqual({
    success: false,
    error: 'bad_args',
  });
  expect(store.countAll().data).toBe(0);
  store.insertBlock(aBlock('bb', { reason: 'first' }));
  expect(store.insertBlocks(batch)).toEqual({ success: true, inserted: 2 });
  expect(store.insertBlocks([])).toEqual({ success: true, inserted: 0 });
  expect(store.selectRange(everything).data[1].reason).toBe('first');
});

it('counts unblocks in whole numbers from zero up', () => {
  store.noteUnblock({ localDate: '2026-03-09', dailyQuota: -2 });
  store.setUnblockDay({ localDate: '2026-03-10', unblocksUsed: -3, dailyQuota: 4.9 });
  expect(store.noteUnblock({ localDate: '2026-03-10', dailyQuota: Number.NaN })).toMatchObject({
    error: 'bad_args',
  });
  expect(store.selectUnblockDays({ fromDate: '2026-03-09', toDate: '2026-03-10' }).data).toEqual([
    { local_date: '2026-03-10', unblocks_used: 0, daily_quota: 4 },
    { local_date: '2026-03-09', unblocks_used: 1, daily_quota: 0 },
  ]);
});

it('reads by the bounds it names', () => {
  const [a, b, c] = [aBlock('a'), aBlock('bb'), aBlock('ccc', { local_date: '2026-03-11' })];
  store.insertBlocks([b, c, a]);
  expect(ids(store.selectRange({ fromIso: a.occurred_at, toIso: c.occurred_at }))).toEqual(['bb', 'a']);
  expect(ids(store.selectPage({ beforeIso: c.occurred_at, limit: 1 }))).toEqual(['bb']);
  expect(ids(store.selectHotWindow({ sinceIso: b.occurred_at }))).toEqual(['ccc', 'bb']);
  expect(ids(store.selectByLocalDate('2026-03-10'))).toEqual(['bb', 'a']);
  expect(store.countByLocalDate(1).data).toEqual(new Map([['2026-03-11', 1]]));
  expect([store.countForLocalDate('2026-03-10').data, store.countForLocalDate('')]).toEqual([
    2,
    { data: 0, error: null },
  ]);
});

it('erases blocks and unblocks, but remembers that they were imported', () => {
  store.setMeta('import_v1_done', '2026-03-01');
  store.insertBlock(aBlock('a'));
  store.noteUnblock({ localDate: '2026-03-10', dailyQuota: 5 });
  expect(store.deleteAll()).toEqual({ success: true });
  expect([store.countAll().data, store.getUnblockDay('2026-03-10')]).toEqual([0, null]);
  expect(store.getMeta('import_v1_done')).toBe('2026-03-01');
});

it('sets a damaged file aside and opens for its person again', () => {
  const filePath = store.filePath!;
  store.ensureUser('ben');
  writeFileSync(filePath, 'damaged'.repeat(1000));
  expect(store.ensureUser('ann')).toBe(true);
  expect(store.health()).toEqual({ ok: true, degraded: null, recoveredAfter: 'all' });
  expect(store.insertBlock(aBlock('a'))).toMatchObject({ changed: 1 });
  const aside = readdirSync(dirname(filePath)).find((name) => name.startsWith('corrupt-quarantine-'))!;
  expect(readdirSync(join(dirname(filePath), aside))).toContain('ann.sqlite');
});

it('tells a closed store from one without rows', () => {
  const none = new BlockStore({ userDataDir: folder });
  none.close();
  expect(none.selectRange(everything)).toEqual({ data: [], error: null });
  expect(none.ensureUser('ann')).toBe(true);
  none.close();
  expect(none.selectRange(everything)).toEqual({ data: [], error: { message: 'sqlite_closed' } });
  expect(none.insertBlock(aBlock('a'))).toEqual({ success: false, error: 'sqlite_unavailable' });
  expect([none.ensureUser('ann'), none.checkpoint(), none.getMeta('x')]).toEqual([false, null, null]);
});
