import { failed, type Settings } from '@workmosaic/shared';
import type { BlockRow, UnblockDay } from '../bridge/storeRows.ts';
import type { NewTaskEventRow, TimelineSyncResult, Unblock } from '../stats/index.ts';
import { mayUseOwnRows, projectBlocksLeft, sessionBlockStore } from '../stats/index.ts';
import type { WriteResult } from '../storage/index.ts';
import type { SurroundingServices, TimelineSync, UnblockLedgerStore } from './collaborators.ts';

type Services = Pick<SurroundingServices, 'authManager' | 'taskEventStore' | 'blockStore'>;

const NO_TIMELINE = failed('No task event store');

/**
 * The way of rows to this device's stores. Every write first asks whose session it is, so that nothing meant for
 * one person ever lands with another.
 */
export class StoreGateway {
  readonly #services: Services;

  constructor(services: Services) {
    this.#services = services;
  }

  async insertBlockEvent(row: BlockRow): Promise<WriteResult<{ changed: number }>> {
    const userId = await this.#authenticatedUser();
    if (typeof userId !== 'string') return userId;
    return this.#ledgerOf(userId)?.insertBlock(row) ?? failed('sqlite_unavailable');
  }

  async insertTaskEvent(row: NewTaskEventRow): Promise<WriteResult> {
    const userId = await this.#authenticatedUser();
    if (typeof userId !== 'string') return userId;
    if (row.user_id && row.user_id !== userId) return failed('user_mismatch');
    return this.#services.taskEventStore?.insert({ ...row, user_id: userId }) ?? NO_TIMELINE;
  }

  async syncTimeline(sync: TimelineSync): Promise<TimelineSyncResult> {
    const userId = await this.#authenticatedUser();
    if (typeof userId !== 'string') return userId;
    // The sync replaces the whole tail: it must never run for an identity that an account switch left behind.
    if (sync.userId && sync.userId !== userId) return failed('user_mismatch');
    return this.#services.taskEventStore?.syncTimeline({ ...sync, userId }) ?? NO_TIMELINE;
  }

  noteUnblock(unblock: Unblock): WriteResult<{ unblocksUsed: number | null }> {
    const userId = this.#services.authManager?.getSession()?.user?.id;
    return (userId && this.#ledgerOf(userId)?.noteUnblock(unblock)) || failed('sqlite_unavailable');
  }

  getUnblockDay(localDate: string): UnblockDay | null {
    return this.#sessionLedger()?.getUnblockDay(localDate) ?? null;
  }

  /** Unblocks left today by this device's ledger; null when it can't answer, which never means unlimited. */
  computeBlocksLeft(settings: Settings, now: () => number): number | null {
    return projectBlocksLeft(this.#sessionLedger(), settings, now);
  }

  /** A person's ledger, also while its file isn't open: it keeps what is written meanwhile. */
  #ledgerOf(userId: string): UnblockLedgerStore | null {
    const store = this.#services.blockStore;
    store?.ensureUser(userId);
    return store?.getUserId() === userId ? store : null;
  }

  #sessionLedger(): UnblockLedgerStore | null {
    return sessionBlockStore(this.#services.blockStore, this.#services.authManager);
  }

  /** Whoever was signed in when the write was asked for, and still is after the look at the session. */
  async #authenticatedUser(): Promise<string | ReturnType<typeof failed>> {
    const { authManager } = this.#services;
    const sessionUser = () => authManager?.getSession()?.user?.id;
    const userId = sessionUser();
    if (!(await mayUseOwnRows(authManager))) return failed('Not authenticated');
    if (!userId) return failed('No user ID');
    return userId === sessionUser() ? userId : failed('user_mismatch');
  }
}
