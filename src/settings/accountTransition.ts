import type { Settings } from '@workmosaic/shared';
import { getSupabaseClient } from '../auth/supabaseClient.ts';
import type { BackendWriteResult } from '../commands/commandRouter.ts';
import { logAppError } from '../main/utils/appErrorsLogger.ts';
import { systemTimers, type Timers } from '../main/utils/timers.ts';
import type { Stop } from '../platform/platform.ts';
import { accountKeysOf, backendPayload, resetAccountKeys } from './accountKeys.ts';
import type { SettingsCollaborators } from './collaborators.ts';

const SWITCH_RETRY_MS = 60_000;

/** What moving between accounts needs of the settings manager. */
export interface AccountSettingsOwner {
  readonly settings: Settings;
  readonly collaborators: SettingsCollaborators;
  getDefaults(): Settings;
  normalizeSettings<T extends Partial<Settings>>(settings: T): T;
  updateFromRemote(row: Partial<Settings>): Promise<void>;
  persistChanges(): Promise<void>;
  ensureTimezoneMatchesSystem(): Promise<void>;
  refreshBlocksLeft(): unknown;
  _reconcileNoScanFromSync(): { listChanged: boolean; syncChanged: boolean };
  getCommandRouter(): { beginTransition(): void; endTransition(): void } | null;
}

/** The two procedures of the account's settings row, through the data client. */
export interface SettingsBackend {
  rpc(
    procedure: string,
    args: Record<string, unknown>,
  ): PromiseLike<{ data: unknown; error: { message: string } | null }>;
}

export interface AccountSyncOptions {
  getBackend?: () => SettingsBackend | null;
  timers?: Timers;
}

/**
 * Moves the settings from one account to the next and keeps them in step with the account's row on the backend.
 *
 * Two rules keep two people apart. Memory is only ever sent to the row it came from: from the moment the account
 * keys are reset until the next row has been applied they are nobody's, `account_switch_pending` says so (on disk
 * too), and nothing is written to any row. And every answer or waiting write is for the person it was asked for:
 * when somebody else is signed in by then, it is dropped.
 */
export class AccountSync {
  private readonly owner: AccountSettingsOwner;
  private readonly collaborators: SettingsCollaborators;
  private readonly getBackend: () => SettingsBackend | null;
  private readonly timers: Timers;

  private chain: Promise<unknown> = Promise.resolve();
  private switchesQueued = 0;
  private lastTarget: string | null = null;
  /** The person for whom this process last cleared what the engine and the statistics held. */
  private clearedFor: string | null = null;
  private stopRetry: Stop | null = null;

  private writes: Promise<unknown> = Promise.resolve();
  private lastWriter: string | null = null;

  constructor(
    owner: AccountSettingsOwner,
    { getBackend = getSupabaseClient, timers = systemTimers }: AccountSyncOptions = {},
  ) {
    this.owner = owner;
    this.collaborators = owner.collaborators;
    this.getBackend = getBackend;
    this.timers = timers;
  }

  // --- switching accounts -----------------------------------------------------------------------------------

  /** Whether a session of this person calls for a switch: compares with where the settings are going, not were. */
  needsTransition(userId: string): boolean {
    if (this.switchesQueued > 0) return userId !== this.lastTarget;
    return this.isNobodys() || userId !== this.owner.settings.last_user_id;
  }

  /** Queues a switch behind those under way. Settles once it has run; never fails. */
  transitionToUser(newUserId: string): Promise<void> {
    this.lastTarget = newUserId;
    this.switchesQueued += 1;
    return this.enqueue(async () => {
      await this.switchTo(newUserId, 'first');
      this.switchesQueued -= 1;
    });
  }

  async whenTransitionSettled(): Promise<void> {
    await this.chain;
  }

  /**
   * Tries a failed switch again, for whoever is signed in now. Runs about every minute by itself; call it when the
   * computer wakes.
   */
  async retryFailedTransition(): Promise<void> {
    if (!this.isNobodys() || this.switchesQueued > 0) return;
    const userId = this.sessionUserId();
    if (!userId) return this.scheduleRetry();
    if (userId !== this.clearedFor) return this.transitionToUser(userId);
    await this.enqueue(() => this.switchTo(userId, 'again'));
  }

  /** Runs after everything queued before, which never fails. */
  private enqueue<T>(run: () => Promise<T>): Promise<T> {
    const turn = this.chain.then(run);
    this.chain = turn;
    return turn;
  }

  /**
   * The first attempt clears everything of the previous account before it asks for the new row. A later one asks
   * first and leaves the person's running work alone, so that an hour without a network goes unnoticed.
   */
  private async switchTo(userId: string, attempt: 'first' | 'again'): Promise<void> {
    const { owner } = this;
    const row = attempt === 'again' ? await this.fetchRow(userId) : null;
    if (attempt === 'again' && !row) return this.scheduleRetry();

    const router = owner.getCommandRouter();
    console.log(`[SettingsManager] account switch: ${owner.settings.last_user_id ?? 'none'} -> ${userId}`);
    router?.beginTransition();
    try {
      this.resetSyncableFieldsToDefaults();
      if (attempt === 'first') this.clearPreviousAccount(userId);
      await this.adopt(userId, row ?? (await this.fetchRow(userId)));
    } catch (error) {
      console.error('[SettingsManager] account switch failed:', error);
      logAppError('account_transition_failed', { stage: 'threw' });
    } finally {
      router?.endTransition();
      if (this.isNobodys()) this.scheduleRetry();
    }
    // Behind the gate's reopening: a new account's row says "UTC", and the correction is a command like any other.
    await owner.ensureTimezoneMatchesSystem().catch((error) => {
      console.error('[SettingsManager] time-zone check after the account switch failed:', error);
    });
  }

  private async adopt(userId: string, row: Partial<Settings> | null): Promise<void> {
    if (!row || !(await this.applyRow(userId, row))) {
      console.error('[SettingsManager] account switch: the settings could not be pulled');
      logAppError('account_transition_failed', { stage: 'pull' });
      return;
    }
    this.owner.settings.last_user_id = userId;
    delete this.owner.settings.account_switch_pending;
    await this.owner.persistChanges();
    this.tellEverybody();
  }

  /** Memory only: readers see defaults until the next row is there, never the previous account's values. */
  resetSyncableFieldsToDefaults(): void {
    const { settings } = this.owner;
    resetAccountKeys(settings, this.owner.getDefaults(), (reset) => this.owner.normalizeSettings(reset));
    settings.account_switch_pending = true;
  }

  private clearPreviousAccount(userId: string): void {
    this.collaborators.statsCache?.clear();
    try {
      this.collaborators.resetTaskAssembler?.();
    } catch (error) {
      console.error('[SettingsManager] task-inference reset failed:', error);
    }
    this.clearedFor = userId;
  }

  private scheduleRetry(): void {
    this.stopRetry?.();
    this.stopRetry = this.timers.after(SWITCH_RETRY_MS, () => void this.retryFailedTransition());
  }

  private isNobodys(): boolean {
    return this.owner.settings.account_switch_pending === true;
  }

  private sessionUserId(): string | null {
    return this.collaborators.authManager?.getSession()?.user?.id || null;
  }

  private tellEverybody(): void {
    const { localServer } = this.collaborators;
    try {
      localServer?._notifyWindowsOfSettings(this.owner.settings);
    } catch (error) {
      console.error('[SettingsManager] telling the window failed:', error);
    }
    try {
      localServer?.broadcastSettingsChange(null, null);
    } catch (error) {
      console.error('[SettingsManager] telling the extensions failed:', error);
    }
  }

  // --- reading the account's row ----------------------------------------------------------------------------

  /** The pull at start-up: brings the account's row into the settings of the same account. */
  pullFromSupabase(): Promise<boolean> {
    return this.enqueue(async () => {
      const userId = this.sessionUserId();
      const { last_user_id } = this.owner.settings;
      // Somebody else's settings: the sign-in event that follows runs the switch, with a pull of its own.
      if (!userId || (last_user_id && last_user_id !== userId)) return false;
      if (this.isNobodys()) {
        await this.switchTo(userId, 'again');
        return !this.isNobodys();
      }
      const row = await this.fetchRow(userId);
      return row !== null && (await this.applyRow(userId, row));
    });
  }

  /** The person's row, or null when it can't be had or somebody else is signed in by the time it arrives. */
  private async fetchRow(userId: string): Promise<Partial<Settings> | null> {
    try {
      if (!(await this.collaborators.authManager?.ensureValidToken())) return null;
      // A row read before the person's own last edit arrived would undo it.
      if (this.lastWriter === userId) await this.writes;
      const backend = this.sessionUserId() === userId ? this.getBackend() : null;
      if (!backend) return null;
      const { data, error } = await backend.rpc('get_or_create_app_settings', {
        p_user_id: userId,
        p_canonical: true,
      });
      if (error) throw error;
      if (!data || this.sessionUserId() !== userId) return null;
      return accountKeysOf(data as Partial<Settings>);
    } catch (error) {
      return this.pullFailed(error);
    }
  }

  private pullFailed(error: unknown): null {
    console.error('[SettingsManager] settings pull failed:', error);
    logAppError('settings_pull_failed', { message: (error as Error)?.message ?? String(error) });
    return null;
  }

  /** Lays the row over the settings and gives back to it what only this device knows. */
  private async applyRow(userId: string, row: Partial<Settings>): Promise<boolean> {
    const { owner } = this;
    try {
      const wasOnboarded = owner.settings.onboarding_completed === true;
      await owner.updateFromRemote(row);
      if (wasOnboarded && owner.settings.onboarding_completed !== true) {
        owner.settings.onboarding_completed = true;
        await owner.persistChanges();
        this.fillBack(userId, { onboarding_completed: true });
      }
      const { listChanged, syncChanged } = owner._reconcileNoScanFromSync();
      if (listChanged || syncChanged) await owner.persistChanges();
      if (syncChanged) this.fillBack(userId, { user_allowed_apps: owner.settings.user_allowed_apps });
      if (listChanged) this.tellEverybody();
      await owner.refreshBlocksLeft();
      return true;
    } catch (error) {
      this.pullFailed(error);
      return false;
    }
  }

  private fillBack(userId: string, changes: Partial<Settings>): void {
    this.queueWrite(userId, changes).catch((error) => {
      console.error('[SettingsManager] settings back-fill failed:', error);
    });
  }

  // --- writing the account's row ----------------------------------------------------------------------------

  /** Merges changed settings into the row of the person signed in now. One write follows the other. */
  writeImmediate(changes: Partial<Settings>): Promise<BackendWriteResult> {
    const userId = this.sessionUserId();
    return this.queueWrite(userId, changes, userId !== null && !this.holdsSettingsOf(userId));
  }

  /** Without a last account (a fresh install, or one from before accounts were noted) they count as theirs. */
  private holdsSettingsOf(userId: string): boolean {
    const { last_user_id } = this.owner.settings;
    if (this.isNobodys()) return false;
    return last_user_id ? last_user_id === userId : this.switchesQueued === 0;
  }

  private queueWrite(
    userId: string | null,
    changes: Partial<Settings>,
    isForeign = false,
  ): Promise<BackendWriteResult> {
    // Copied now: the lists in memory may be another person's by the time the write has its turn.
    const payload = structuredClone(backendPayload(changes));
    const turn = this.writes.then(() => this.send(userId, payload, isForeign));
    this.writes = turn.catch(() => undefined);
    this.lastWriter = userId;
    return turn;
  }

  private async send(
    userId: string | null,
    payload: Partial<Settings>,
    isForeign: boolean,
  ): Promise<BackendWriteResult> {
    const refuse = (error: string): BackendWriteResult => ({ success: false, error });
    if (!(await this.collaborators.authManager?.ensureValidToken())) return refuse('Not authenticated');
    if (!userId) return refuse('No user ID');
    const backend = this.getBackend();
    if (!backend) return refuse('No supabase client');
    const synced_fields = Object.keys(payload);
    if (synced_fields.length === 0) return { success: true, synced_fields };
    if (isForeign) return refuse("The account's settings are not loaded yet");
    if (this.sessionUserId() !== userId) return refuse('Another account is signed in');
    const { error } = await backend.rpc('merge_app_settings', { p_user_id: userId, p_data: payload });
    return error ? refuse(`Sync failed: ${error.message}`) : { success: true, synced_fields };
  }
}

export function createAccountSync(owner: AccountSettingsOwner, options?: AccountSyncOptions): AccountSync {
  return new AccountSync(owner, options);
}
