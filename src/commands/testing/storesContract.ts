import { beforeEach, describe, expect, it } from 'vitest';
import type { NewTaskEventRow } from '../../stats/taskEventRows.ts';
import { aBlock } from '../../stats/testing/aBlock.ts';
import type { TimelineStore, UnblockLedgerStore } from '../collaborators.ts';

const aTask = (id: string): NewTaskEventRow => ({
  id,
  occurred_at: '2026-03-10T09:00:00.000Z',
  title: 'Quarterly planning',
  source: 'inferred',
});

/** What the command router relies on of every timeline store. `seedWatermark` gives the person a first watermark. */
export function timelineStoreContract(
  make: () => { store: TimelineStore; seedWatermark(userId: string, ms: number): void },
): void {
  describe('a timeline store', () => {
    const sync = (fields: object) => ({
      userId: 'ann',
      freezeRows: [],
      tailRows: [],
      watermarkMs: null,
      ...fields,
    });

    it('freezes rows once and replaces the tail behind them', () => {
      const { store } = make();
      store.syncTimeline(sync({ tailRows: [aTask('a'), aTask('b')] }));
      const first = store.syncTimeline(sync({ freezeRows: [aTask('a')], tailRows: [aTask('c')] }));
      const retried = store.syncTimeline(sync({ freezeRows: [aTask('a'), aTask('b')] }));

      expect(first).toMatchObject({ success: true, freezeInserted: ['a'] });
      expect(retried).toMatchObject({ success: true, freezeInserted: ['b'] });
    });

    it('moves the watermark upwards only', () => {
      const { store, seedWatermark } = make();
      seedWatermark('ann', 1000);
      const advanced = [2000, 2000, 1500, null].map((watermarkMs) => {
        const result = store.syncTimeline(sync({ watermarkMs }));
        return result.success && result.watermarkAdvanced;
      });
      expect(advanced).toEqual([true, false, false, false]);
    });
  });
}

export function blockStoreContract(make: () => UnblockLedgerStore): void {
  describe('a block store', () => {
    let store: UnblockLedgerStore;
    beforeEach(() => {
      store = make();
    });

    it('answers nothing before it knows whose file to open', () => {
      expect(store.isOpen()).toBe(false);
      expect(store.insertBlock(aBlock('a'))).toMatchObject({ success: false, error: 'sqlite_unavailable' });
      expect(store.getUnblockDay('2026-03-10')).toBeNull();
    });

    it('stores a block once, however often its sender tries', () => {
      store.ensureUser('ann');
      const changes = [aBlock('a'), aBlock('a'), aBlock('b')].map((row) => store.insertBlock(row));
      expect(changes).toMatchObject([{ changed: 1 }, { changed: 0 }, { changed: 1 }]);
    });

    it('counts unblocks by day and keeps the allowance of the day’s first one', () => {
      store.ensureUser('ann');
      store.noteUnblock({ localDate: '2026-03-10', dailyQuota: 5.7 });
      expect(store.noteUnblock({ localDate: '2026-03-10', dailyQuota: 9 })).toMatchObject({
        unblocksUsed: 2,
      });
      expect(store.getUnblockDay('2026-03-10')).toEqual({
        local_date: '2026-03-10',
        unblocks_used: 2,
        daily_quota: 5,
      });
    });

    it('keeps people apart', () => {
      store.ensureUser('ann');
      store.noteUnblock({ localDate: '2026-03-10', dailyQuota: 5 });
      store.ensureUser('ben');
      expect(store.getUnblockDay('2026-03-10')).toBeNull();
      store.ensureUser('ann');
      expect(store.getUnblockDay('2026-03-10')?.unblocks_used).toBe(1);
      expect(store.ensureUser('../ben')).toBe(false);
    });
  });
}
