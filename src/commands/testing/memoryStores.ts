import { failed } from '@workmosaic/shared';
import type { BlockRow, UnblockDay } from '../../bridge/storeRows.ts';
import type { NewTaskEventRow } from '../../stats/taskEventRows.ts';
import type { TimelineStore, UnblockLedgerStore } from '../collaborators.ts';

/** The timeline kept in memory, for tests: it passes the suite of the real store. */
export class MemoryTimelineStore implements TimelineStore {
  rows: NewTaskEventRow[] = [];
  readonly watermarks = new Map<string, number>();

  insert(row: NewTaskEventRow) {
    this.#add(row, row.settled === 0 ? 0 : 1);
    return { success: true } as const;
  }

  syncTimeline({
    userId,
    freezeRows = [],
    tailRows = [],
    watermarkMs = null,
  }: Parameters<TimelineStore['syncTimeline']>[0]) {
    this.rows = this.rows.filter((row) => row.user_id !== userId || row.settled !== 0);
    const freezeInserted = freezeRows
      .filter((row) => this.#add({ ...row, user_id: userId }, 1))
      .map(({ id }) => id);
    for (const row of tailRows) this.#add({ ...row, user_id: userId }, 0);
    const stored = this.watermarks.get(userId);
    const watermarkAdvanced = stored !== undefined && watermarkMs !== null && stored < watermarkMs;
    if (watermarkAdvanced) this.watermarks.set(userId, watermarkMs);
    return { success: true, freezeInserted, watermarkAdvanced } as const;
  }

  #add(row: NewTaskEventRow, settled: 0 | 1): boolean {
    if (this.rows.some(({ id }) => id === row.id)) return false;
    this.rows.push({ ...row, settled });
    return true;
  }
}

/** Each person's blocks and unblocks kept in memory. */
export class MemoryBlockStore implements UnblockLedgerStore {
  readonly #users = new Map<string, { blocks: Map<string, BlockRow>; days: Map<string, UnblockDay> }>();
  #userId: string | null = null;

  ensureUser(userId: string): boolean {
    if (!userId) return this.isOpen();
    if (!/^[\w.-]{1,128}$/.test(userId)) return false;
    this.#userId = userId;
    if (!this.#users.has(userId)) this.#users.set(userId, { blocks: new Map(), days: new Map() });
    return true;
  }

  getUserId(): string | null {
    return this.#userId;
  }

  isOpen(): boolean {
    return this.#userId !== null;
  }

  insertBlock(row: BlockRow) {
    const blocks = this.#current()?.blocks;
    if (!blocks) return failed('sqlite_unavailable');
    if (!row.id || !row.occurred_at || !row.local_date || !row.source) return failed('bad_args');
    if (blocks.has(row.id)) return { success: true, changed: 0 } as const;
    blocks.set(row.id, { ...row });
    return { success: true, changed: 1 } as const;
  }

  noteUnblock({ localDate, dailyQuota }: { localDate: string; dailyQuota: number }) {
    const days = this.#current()?.days;
    if (!days) return failed('sqlite_unavailable');
    if (!localDate || !Number.isFinite(dailyQuota)) return failed('bad_args');
    const day = days.get(localDate) ?? {
      local_date: localDate,
      unblocks_used: 0,
      daily_quota: Math.max(0, Math.floor(dailyQuota)),
    };
    days.set(localDate, { ...day, unblocks_used: day.unblocks_used + 1 });
    return { success: true, unblocksUsed: day.unblocks_used + 1 } as const;
  }

  getUnblockDay(localDate: string): UnblockDay | null {
    const day = this.#current()?.days.get(localDate);
    return day ? { ...day } : null;
  }

  countUnblocks(localDate: string): number {
    return this.getUnblockDay(localDate)?.unblocks_used ?? 0;
  }

  #current() {
    return this.#userId === null ? undefined : this.#users.get(this.#userId);
  }
}
