import type { Settings } from '@workmosaic/shared';
import { getSupabaseClient } from '../auth/index.ts';
import type { BackendWriteResult } from '../commands/index.ts';
import type { Stop } from '../platform/platform.ts';
import { logAppError } from '../utils/appErrorsLogger.ts';
import { systemTimers, type Timers } from '../utils/timers.ts';
import { TIMED_OUT, within } from '../utils/within.ts';
import { backendPayload, COUNTERS, resetAccountKeys, withoutCounters } from './accountKeys.ts';
import { AccountRow, pullFailed, type SettingsBackend } from './accountRow.ts';
import type { SettingsCollaborators } from './collaborators.ts';
import { type Sending, UnsentChanges } from './unsentChanges.ts';

const RETRY_MS = 60_000;
/** A person who signs in waits for the settings; on a slow network the row comes with a later try. */
const ROW_PATIENCE_MS = 15_000;
/** The program's start waits no longer than this for the row; a row that comes later is applied all the same. */
const START_PATIENCE_MS = 1500;

/** What moving between accounts needs of the settings manager. */
export interface AccountSettingsOwner {
  readonly settings: Settings;
  readonly collaborators: SettingsCollaborators;
  getDefaults(): Settings;
  normalizeSettings<T extends Partial<Settings>>(settings: T): T;
  updateFromRemote(row: Partial<Settings>): Promise<void>;
  persistChanges(): Promise<void>;
  fireChange(changes: Partial<Settings>, source: string): void;
  isOnBreak(): boolean;
  ensureTimezoneMatchesSystem(): Promise<void>;
  refreshBlocksLeft(): unknown;
  _reconcileNoScanFromSync(): { listChanged: boolean; syncChanged: boolean };
  getCommandRouter(): { beginTransition(): void; endTransition(): void } | null;
}

export interface AccountSyncOptions {
  getBackend?: () => SettingsBackend | null;
  timers?: Timers;
}

/** One change from an account to the next. Compared by identity: a newer switch makes it void. */
interface Switch {
  readonly userId: string;
  /** The previous account's settings are gone already; only the new account's row is still missing. */
  readonly isRetry: boolean;
}

/**
 * Moves the settings from one account to the next and keeps them in step with the account's row on the backend.
 *
 * Two rules keep two people's settings apart. First, the previous account's values leave memory at the very moment of
 * the next person's sign-in. Until that person's row has been applied, the settings belong to nobody:
 * `account_switch_pending` says so (on disk too), and nothing is written to any row. Second, code that has waited for
 * the network or the disk checks again who is signed in before it changes anything.
 *
 * The row on the backend decides about every setting, except for changes that it hasn't received yet. These are kept
 * for their own account, replace the values of every row that is read, and are sent until the row has them.
 */
export class AccountSync {
  readonly unsent = new UnsentChanges();
  private readonly owner: AccountSettingsOwner;
  private readonly collaborators: SettingsCollaborators;
  private readonly timers: Timers;
  private readonly row: AccountRow;

  private chain: Promise<unknown> = Promise.resolve();
  /** The newest switch, until it is over. */
  private underWay: Switch | null = null;
  /** The id of the person for whom this process last dropped the previous account's settings. */
  private leftFor: string | null = null;
  private stopRetry: Stop | null = null;
  private stopWaitingForRow: Stop = () => {};

  constructor(
    owner: AccountSettingsOwner,
    { getBackend = getSupabaseClient, timers = systemTimers }: AccountSyncOptions = {},
  ) {
    this.owner = owner;
    this.collaborators = owner.collaborators;
    this.timers = timers;
    this.row = new AccountRow(owner.collaborators, getBackend);
  }

  // --- switching accounts -----------------------------------------------------------------------------------

  /**
   * Whether this person's session calls for a switch. While a switch is under way, the account that it leads to
   * counts.
   */
  needsTransition(userId: string): boolean {
    if (this.underWay) return userId !== this.underWay.userId;
    return this.awaitsAccountRow() || userId !== this.owner.settings.last_user_id;
  }

  /** Call it in the moment of the sign-in. Settles once the switch is over, behind those before it; never fails. */
  transitionToUser(userId: string): Promise<void> {
    const isRetry = this.awaitsAccountRow() && this.leftFor === userId;
    const move: Switch = { userId, isRetry };
    this.underWay = move;
    // The wait for another person's row is over: they are no longer signed in.
    this.stopWaitingForRow();
    if (!isRetry) this.leaveAccount(userId);
    return this.enqueue(() => this.enterAccount(move));
  }

  async whenTransitionSettled(): Promise<void> {
    await this.chain;
  }

  /**
   * Tries again what the network refused, for whoever is signed in now: the switch, or the sending of changes. Runs
   * about every minute by itself; call it when the computer wakes.
   */
  async retryFailed(): Promise<void> {
    if (this.underWay) return;
    const userId = this.row.sessionUserId();
    if (userId && this.awaitsAccountRow()) await this.transitionToUser(userId);
    else if (userId) this.sendUnsent();
    else if (this.awaitsAccountRow() || !this.unsent.isEmpty) this.scheduleRetry();
  }

  /** Runs after everything queued before, which never fails. */
  private enqueue<T>(run: () => Promise<T>): Promise<T> {
    const turn = this.chain.then(run);
    this.chain = turn;
    return turn;
  }

  private leaveAccount(userId: string): void {
    const { owner, unsent } = this;
    console.log(`[SettingsManager] account switch: ${owner.settings.last_user_id ?? 'none'} -> ${userId}`);
    owner.getCommandRouter()?.beginTransition();
    this.leftFor = userId;
    this.resetSyncableFieldsToDefaults();
    unsent.forgetSignedOut();
    // Without a network the person still finds what they last changed on this device.
    Object.assign(owner.settings, owner.normalizeSettings(unsent.over(userId, owner.settings)));
    owner._reconcileNoScanFromSync();
    try {
      this.collaborators.statsCache?.clear();
      this.collaborators.resetTaskAssembler?.();
    } catch (error) {
      console.error('[SettingsManager] resetting statistics or the engine failed:', error);
    }
  }

  /**
   * A retry asks for the row first and leaves the person's running work alone until it is there, so that an hour
   * without a network goes unnoticed.
   */
  private async enterAccount(move: Switch): Promise<void> {
    const isVoid = () => this.underWay !== move;
    if (isVoid()) return;
    const row = await this.waitForRow(move.userId);
    if (isVoid()) return;
    const router = this.owner.getCommandRouter();
    if (move.isRetry && row) router?.beginTransition();
    try {
      if (row) await this.takeOver(move, row);
      else if (!move.isRetry) this.switchFailed('pull');
    } catch (error) {
      console.error('[SettingsManager] account switch failed:', error);
      this.switchFailed('threw');
    }
    if (isVoid()) return;
    this.underWay = null;
    router?.endTransition();
    if (this.awaitsAccountRow()) this.scheduleRetry();
    // Only after `endTransition`: a new account's row says "UTC", and the router refuses the command that corrects it
    // until then.
    await this.owner.ensureTimezoneMatchesSystem().catch((error) => {
      console.error('[SettingsManager] time-zone check after the account switch failed:', error);
    });
  }

  private async takeOver(move: Switch, row: Partial<Settings>): Promise<void> {
    const isCurrent = () => this.underWay === move && this.row.sessionUserId() === move.userId;
    if (!(await this.applyRow(move.userId, row, isCurrent))) {
      if (isCurrent()) this.switchFailed('pull');
      return;
    }
    this.owner.settings.last_user_id = move.userId;
    delete this.owner.settings.account_switch_pending;
    this.sendUnsent();
    await this.owner.persistChanges();
    if (isCurrent()) this.tellEverybody();
  }

  /** Tells windows and extensions the defaults, because they still show the previous person's settings. */
  private switchFailed(stage: 'pull' | 'threw'): void {
    console.error('[SettingsManager] account switch: the settings could not be pulled');
    logAppError('account_transition_failed', { stage });
    this.tellEverybody();
  }

  /** Memory only: readers see defaults until the next row is there, never the previous account's values. */
  resetSyncableFieldsToDefaults(): void {
    const { settings } = this.owner;
    resetAccountKeys(settings, this.owner.getDefaults(), (reset) => this.owner.normalizeSettings(reset));
    settings.account_switch_pending = true;
  }

  private awaitsAccountRow(): boolean {
    return this.owner.settings.account_switch_pending === true;
  }

  /** A retry that is due already stays: each change made without a network would put it off otherwise. */
  scheduleRetry(): void {
    this.stopRetry ??= this.timers.after(RETRY_MS, () => {
      this.stopRetry = null;
      void this.retryFailed();
    });
  }

  private tellEverybody(): void {
    const { localServer, mainWindow } = this.collaborators;
    // Windows merge these into the settings they have: if the mark were left out here, it would stay set there.
    const settings = { ...this.owner.settings, account_switch_pending: this.awaitsAccountRow() };
    try {
      if (localServer) localServer._notifyWindowsOfSettings(settings);
      else if (mainWindow?.isDestroyed() === false) mainWindow.push('settings-changed', settings);
    } catch (error) {
      console.error('[SettingsManager] telling the window failed:', error);
    }
    try {
      localServer?.broadcastSettingsChange(null, null);
    } catch (error) {
      console.error('[SettingsManager] telling the extensions failed:', error);
    }
  }

  // --- the account's row --------------------------------------------------------------------------------------

  /**
   * The pull at start-up: brings the account's row into the settings of the same account. False also means "not yet".
   */
  pullFromSupabase(): Promise<boolean> {
    return new Promise((answer) => {
      let isLate = false;
      const stopTimer = this.timers.after(START_PATIENCE_MS, () => {
        isLate = true;
        answer(false);
      });
      void this.enqueue(async () => {
        const isPulled = await this.pull();
        stopTimer();
        if (isPulled && isLate) this.tellEverybody();
        answer(isPulled);
      });
    });
  }

  private async pull(): Promise<boolean> {
    const userId = this.userInForce();
    const isCurrent = () => !this.underWay && this.row.sessionUserId() === userId;
    // The settings are somebody else's or nobody's: the sign-in event that follows starts the switch.
    if (!userId || !isCurrent()) return false;
    const row = await this.waitForRow(userId);
    if (row === null || !(await this.applyRow(userId, row, isCurrent))) return false;
    this.sendUnsent();
    return true;
  }

  private async waitForRow(userId: string): Promise<Partial<Settings> | null> {
    const abandoned = new Promise<null>((resolve) => {
      this.stopWaitingForRow = () => resolve(null);
    });
    const row = await within(ROW_PATIENCE_MS, Promise.race([this.row.read(userId), abandoned]), this.timers);
    if (row !== TIMED_OUT) return row;
    pullFailed(new Error(`no row within ${ROW_PATIENCE_MS} ms`));
    return null;
  }

  /** Copies the row into the settings, but keeps the changes that the row hasn't received yet. */
  private async applyRow(userId: string, row: Partial<Settings>, isCurrent: () => boolean): Promise<boolean> {
    const { owner, unsent } = this;
    const { settings } = owner;
    if (!isCurrent()) return false;
    try {
      const wasOnboarded = settings.onboarding_completed === true;
      // Another device has begun a later day: what this device counted and hasn't sent is out of date.
      if ((row.last_active_day ?? '') > (settings.last_active_day ?? '')) unsent.forget(userId, COUNTERS);
      if (settings.streak_voided_by === userId) {
        if (row.streak === 0) delete settings.streak_voided_by;
        else unsent.note(userId, { streak: 0 });
      }
      // Breaks are taken on one device and never written to the row: a break running on this device goes on.
      const { current_break: _, ...withoutBreak } = row;
      await owner.updateFromRemote({
        ...(owner.isOnBreak() ? withoutBreak : row),
        ...unsent.overRead(userId, row),
      });
      if (!isCurrent()) return false;
      if (wasOnboarded && settings.onboarding_completed !== true) {
        settings.onboarding_completed = true;
        unsent.note(userId, { onboarding_completed: true });
      }
      const { listChanged, syncChanged } = owner._reconcileNoScanFromSync();
      if (syncChanged) unsent.note(userId, { user_allowed_apps: settings.user_allowed_apps });
      await owner.persistChanges();
      if (!isCurrent()) return false;
      if (listChanged) this.tellEverybody();
      await owner.refreshBlocksLeft();
      return isCurrent();
    } catch (error) {
      pullFailed(error);
      return false;
    }
  }

  // --- changes that the row hasn't received ---------------------------------------------------------------------

  /**
   * Merges changed settings into the row of the person signed in now. One write follows the other. Call it in the
   * moment in which the settings change and are stored: the same write of the file then tells that they are unsent.
   */
  writeImmediate(changes: Partial<Settings>): Promise<BackendWriteResult> {
    const userId = this.row.sessionUserId();
    const isForeign = userId !== null && this.userInForce() === null;
    this.noteUnsent(userId, backendPayload(changes));
    return this.send(userId, changes, isForeign);
  }

  private noteUnsent(userId: string | null, changes: Partial<Settings>): void {
    const { owner, unsent } = this;
    // A count that didn't start from the account's own numbers says nothing about the account.
    const choices = withoutCounters(changes);
    if (userId !== null && this.holdsSettingsOf(userId)) unsent.note(userId, changes);
    else if (!this.awaitsAccountRow()) {
      if (userId === null && owner.settings.last_user_id) unsent.note(null, choices);
    } else if (userId !== null && userId === this.leftFor) {
      unsent.note(userId, choices, owner.normalizeSettings(owner.getDefaults()));
    }
  }

  private sendUnsent(): void {
    const userId = this.userInForce();
    for (const changes of userId ? this.unsent.waiting(userId) : []) {
      this.send(userId, changes).then(
        ({ error }) => {
          if (error) console.warn('[SettingsManager] Changed settings not sent:', error);
          // Whatever a listener asked of the backend at the change failed as well: a staged recap is still staged.
          else this.owner.fireChange(changes, 'sent');
        },
        (error) => console.error('[SettingsManager] Changed settings not sent:', error),
      );
    }
  }

  private async send(
    userId: string | null,
    changes: Partial<Settings>,
    isForeign = false,
  ): Promise<BackendWriteResult> {
    const sending = this.unsent.startSending(userId, Object.keys(changes));
    let isReceived = false;
    try {
      const result = await this.row.merge(userId, changes, isForeign);
      isReceived = result.success;
      return result;
    } finally {
      await this.finishSending(userId, sending, isReceived);
    }
  }

  private async finishSending(userId: string | null, sending: Sending, isReceived: boolean): Promise<void> {
    if (sending.length === 0) return;
    const { settings } = this.owner;
    this.unsent.endSending(userId, sending, isReceived);
    if (!isReceived) return this.scheduleRetry();
    const isStreakReceived = sending.some(([key]) => key === 'streak');
    if (isStreakReceived && settings.streak_voided_by === userId) delete settings.streak_voided_by;
    // The backend answers: the rest need not wait for the next retry.
    this.sendUnsent();
    await this.owner.persistChanges();
  }

  /** Call it before the streak is cleared: until the row has heard of that, no pull brings the old one back. */
  noteStreakVoided(): void {
    this.owner.settings.streak_voided_by = this.row.sessionUserId() ?? undefined;
  }

  /**
   * The id of the signed-in person, if the settings in memory are theirs. Changes made while nobody was signed in
   * then become theirs too.
   */
  private userInForce(): string | null {
    const userId = this.row.sessionUserId();
    if (!userId || !this.holdsSettingsOf(userId)) return null;
    this.unsent.adoptSignedOut(userId);
    return userId;
  }

  /**
   * Settings without a last account (a fresh install, or one from before accounts were noted) count as this person's.
   */
  private holdsSettingsOf(userId: string): boolean {
    const { last_user_id } = this.owner.settings;
    return !this.awaitsAccountRow() && (!last_user_id || last_user_id === userId);
  }
}

export function createAccountSync(owner: AccountSettingsOwner, options?: AccountSyncOptions): AccountSync {
  return new AccountSync(owner, options);
}
