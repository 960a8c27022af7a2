import type { Stop } from '../platform/platform.ts';
import { logAppError } from '../utils/appErrorsLogger.ts';
import { systemTimers, type Timers } from '../utils/timers.ts';
import { within } from '../utils/within.ts';
import { resetAccountKeys } from './accountKeys.ts';
import { type AccountSettingsOwner, AccountSync, type AccountSyncOptions } from './accountSync.ts';
import { ChangeSender } from './changeSender.ts';

const RETRY_MS = 60_000;
/** The program's start waits no longer than this for the row; a row that comes later is applied all the same. */
const START_PATIENCE_MS = 1500;

/** One change from an account to the next. Compared by identity: a newer switch makes it void. */
interface Switch {
  readonly userId: string;
  /** Only the account's row is still missing: the person's work has begun already. */
  readonly isRetry: boolean;
}

/**
 * Moves the settings from one account to the next. The previous account's values leave memory at the very moment of
 * the next person's sign-in. Until that person's row has been applied, the settings belong to nobody:
 * `account_switch_pending` says so (on disk too), and nothing is written to any row.
 */
export class AccountSwitch {
  readonly sync: AccountSync;
  readonly sender: ChangeSender;
  readonly #owner: AccountSettingsOwner;
  readonly #timers: Timers;
  #queue: Promise<unknown> = Promise.resolve();
  /** The newest switch, until it is over. */
  #underWay: Switch | null = null;
  /** The id of the person to whom this process last gave the defaults in place of another one's settings. */
  #resetFor: string | null = null;
  #stopRetry: Stop | null = null;

  constructor(owner: AccountSettingsOwner, options: AccountSyncOptions = {}) {
    this.#owner = owner;
    this.#timers = options.timers ?? systemTimers;
    this.sync = new AccountSync(owner, options);
    this.sender = new ChangeSender(owner, this.sync, () => this.#scheduleRetry());
  }

  /**
   * Whether this person's session calls for a switch. While a switch is under way, the account that it leads to
   * counts.
   */
  needsTransition(userId: string): boolean {
    if (this.#underWay) return userId !== this.#underWay.userId;
    return this.sync.awaitsRow() || userId !== this.#owner.settings.last_user_id;
  }

  /** Call it in the moment of the sign-in. Settles once the switch is over, behind those before it; never fails. */
  async transitionToUser(userId: string): Promise<void> {
    const move: Switch = { userId, isRetry: this.sync.awaitsRow() && this.#resetFor === userId };
    this.#underWay = move;
    this.sync.unsent.forgetSignedOut();
    if (!move.isRetry) this.#leaveAccount(userId);
    await this.#enqueue(() => this.#enterAccount(move));
  }

  async whenTransitionSettled(): Promise<void> {
    await this.#queue;
  }

  /** The pull at start-up. False also means "not yet". */
  async pullFromSupabase(): Promise<boolean> {
    this.sync.noteAbsence();
    return (await within(START_PATIENCE_MS, this.#pull(), this.#timers)) === true;
  }

  /**
   * Tries again what the network refused, for whoever is signed in now: the switch, the reading of the row after waking,
   * or the sending of changes. Runs about every minute by itself; call it when the computer wakes.
   */
  async retryFailed(): Promise<void> {
    if (this.#underWay) return;
    const userId = this.sync.row.sessionUserId();
    if (userId && this.sync.awaitsRow()) await this.transitionToUser(userId);
    else if (userId && !this.sync.knowsRow()) await this.#pull();
    else if (userId) this.sender.sendUnsent();
  }

  /** A retry that is due already stays: each change made without a network would put it off otherwise. */
  #scheduleRetry(): void {
    this.#stopRetry ??= this.#timers.after(RETRY_MS, () => {
      this.#stopRetry = null;
      void this.retryFailed();
    });
  }

  /** Runs after everything queued before, whatever became of that. */
  #enqueue<T>(run: () => Promise<T>): Promise<T | undefined> {
    const turn = this.#queue.then(run).catch((error) => {
      console.error('[SettingsManager] following the account failed:', error);
      return undefined;
    });
    this.#queue = turn;
    return turn;
  }

  #leaveAccount(userId: string): void {
    const owner = this.#owner;
    const { settings, services, lists } = owner;
    console.log(`[SettingsManager] account switch: ${settings.last_user_id ?? 'none'} -> ${userId}`);
    owner.commandRouter.beginTransition();
    this.#resetFor = userId;
    // In memory only: readers see defaults until the next row is there, never the previous account's values.
    resetAccountKeys(settings, owner.getDefaults(), (reset) => owner.normalizeSettings(reset));
    settings.account_switch_pending = true;
    // Without a network the person still finds what they last changed on this device.
    Object.assign(settings, owner.normalizeSettings(this.sync.unsent.over(userId, settings)));
    lists.reconcileNoScanFromSync();
    try {
      services.statsCache?.clear();
      services.taskInference?.reset();
    } catch (error) {
      console.error('[SettingsManager] resetting statistics or the engine failed:', error);
    }
  }

  async #enterAccount(move: Switch): Promise<void> {
    const { sync } = this;
    const owner = this.#owner;
    const { userId, isRetry } = move;
    const row = await sync.read(userId);
    if (this.#underWay !== move) return;
    const isEntered = row !== null && sync.apply(userId, row);
    if (isEntered) {
      owner.settings.last_user_id = userId;
      delete owner.settings.account_switch_pending;
    } else this.#scheduleRetry();
    this.#underWay = null;
    owner.commandRouter.endTransition();
    // An hour without a network is no reason to write and tell the same every minute.
    if (isEntered || !isRetry) await this.#showSettings();
    if (isEntered || isRetry) return;
    console.error('[SettingsManager] account switch: the settings could not be pulled');
    logAppError('account_transition_failed', { stage: 'pull' });
  }

  /** Brings the account's row into the settings of the same account. */
  #pull(): Promise<boolean | undefined> {
    return this.#enqueue(async () => {
      const { sync } = this;
      // The settings are somebody else's or nobody's: the sign-in event that follows starts the switch.
      const userId = sync.userInForce();
      if (!userId) return false;
      const row = await sync.read(userId);
      if (sync.userInForce() !== userId) return false;
      if (row === null || !sync.apply(userId, row)) {
        this.#scheduleRetry();
        return false;
      }
      await this.#showSettings();
      return true;
    });
  }

  async #showSettings(): Promise<void> {
    this.sync.tellEverybody();
    this.sender.sendUnsent();
    await this.#owner.persistChanges();
    // The row may hold the zone of another computer, or none yet.
    await this.#owner.ensureTimezoneMatchesSystem();
  }
}
