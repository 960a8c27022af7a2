import { failed, type Settings } from '@workmosaic/shared';
import type { BlockRow, TaskEventRow, UnblockDay } from '../bridge/storeRows.ts';
import type { TimelineSync } from '../commands/index.ts';
import type { NewTaskEventRow, TimelineSyncResult, Unblock } from '../stats/index.ts';
import { mayUseOwnRows, projectBlocksLeft, sessionBlockStore } from '../stats/index.ts';
import type { WriteResult } from '../storage/index.ts';
import { formatDayInTz, resolveTimezone } from '../utils/dayInTz.ts';
import type { SettingsCollaborators, UnblockLedgerStore } from './collaborators.ts';

/** A block row as its sender knows it; the day is filled in when it is missing. */
export type BlockEvent = Omit<BlockRow, 'local_date'> & { local_date?: string | null };

/**
 * The way of rows to this device's stores. Every write first asks whose session it is, so that nothing meant for
 * one person ever lands with another.
 */
export class StoreGateway {
  readonly #collaborators: SettingsCollaborators;
  readonly #settings: () => Settings;
  readonly #now: () => number;

  constructor(collaborators: SettingsCollaborators, settings: () => Settings, now: () => number) {
    this.#collaborators = collaborators;
    this.#settings = settings;
    this.#now = now;
  }

  async insertBlockEvent(event: BlockEvent): Promise<WriteResult<{ changed: number }>> {
    const userId = await this.#authenticatedUser();
    if (typeof userId !== 'string') return userId;
    const store = this.#ledgerOf(userId);
    if (!store) return failed('sqlite_unavailable');
    // A row without a day would be invisible to every reader that asks by day.
    const local_date = event.local_date || this.#dayOf(new Date(event.occurred_at ?? this.#now()));
    return store.insertBlock({ ...event, local_date });
  }

  async insertTaskEvent(event: NewTaskEventRow): Promise<WriteResult> {
    const userId = await this.#authenticatedUser();
    if (typeof userId !== 'string') return userId;
    if (event.user_id && event.user_id !== userId) return failed('user_mismatch');
    const store = this.#collaborators.taskEventStore;
    return store ? store.insert({ ...event, user_id: userId }) : failed('No task event store');
  }

  async deleteUserTaskEvents({ ids }: { ids: string[] }): Promise<WriteResult<{ rows: TaskEventRow[] }>> {
    const userId = await this.#authenticatedUser();
    if (typeof userId !== 'string') return userId;
    const store = this.#collaborators.taskEventStore;
    return store ? store.deleteUserRows({ userId, ids }) : failed('No task event store');
  }

  async syncTimeline(sync: TimelineSync): Promise<TimelineSyncResult> {
    const userId = await this.#authenticatedUser();
    if (typeof userId !== 'string') return userId;
    // The sync replaces the whole tail: it must never run for an identity that an account switch left behind.
    if (sync.userId && sync.userId !== userId) return failed('user_mismatch');
    const store = this.#collaborators.taskEventStore;
    return store ? store.syncTimeline({ ...sync, userId }) : failed('No task event store');
  }

  noteUnblock(unblock: Unblock): WriteResult<{ unblocksUsed: number | null }> {
    const userId = this.#collaborators.authManager?.getSession()?.user?.id;
    return (userId && this.#ledgerOf(userId)?.noteUnblock(unblock)) || failed('sqlite_unavailable');
  }

  getUnblockDay(localDate: string): UnblockDay | null {
    return this.#sessionLedger()?.getUnblockDay(localDate) ?? null;
  }

  /** Unblocks left today by this device's ledger, or null when the ledger cannot answer. */
  computeBlocksLeft(): number | null {
    return projectBlocksLeft(this.#sessionLedger(), this.#settings(), this.#now);
  }

  /** A person's ledger, also while its file isn't open: it keeps what is written meanwhile. */
  #ledgerOf(userId: string): UnblockLedgerStore | null {
    const store = this.#collaborators.blockStore;
    store?.ensureUser(userId);
    return store?.getUserId() === userId ? store : null;
  }

  #sessionLedger(): UnblockLedgerStore | null {
    return sessionBlockStore(this.#collaborators.blockStore, this.#collaborators.authManager);
  }

  /** Whoever was signed in when the write was asked for, and still is after the look at the session. */
  async #authenticatedUser(): Promise<string | ReturnType<typeof failed>> {
    const { authManager } = this.#collaborators;
    const sessionUser = () => authManager?.getSession()?.user?.id;
    const userId = sessionUser();
    if (!(await mayUseOwnRows(authManager))) return failed('Not authenticated');
    if (!userId) return failed('No user ID');
    return userId === sessionUser() ? userId : failed('user_mismatch');
  }

  #dayOf(instant: Date): string {
    return formatDayInTz(instant, resolveTimezone(this.#settings()));
  }
}
