import { isDeepStrictEqual } from 'node:util';
import type { Settings } from '@workmosaic/shared';
import { getSupabaseClient } from '../auth/index.ts';
import { type CommandRouter, firstUncounted, type SurroundingServices } from '../commands/index.ts';
import { systemTimers, type Timers } from '../utils/timers.ts';
import { TIMED_OUT, within } from '../utils/within.ts';
import { COUNTERS, listIn, without } from './accountKeys.ts';
import { AccountRow, pullFailed, type SettingsBackend } from './accountRow.ts';
import type { BlockLists } from './blockLists.ts';
import { editBetween } from './listEdits.ts';
import { UnsentChanges } from './unsentChanges.ts';

/** A person who signs in waits for the settings; on a slow network the row comes with a later try. */
const ROW_PATIENCE_MS = 15_000;

/** What following an account needs of the settings manager. */
export interface AccountSettingsOwner {
  readonly settings: Settings;
  readonly services: SurroundingServices;
  readonly commandRouter: CommandRouter;
  getDefaults(): Settings;
  normalizeSettings<T extends Partial<Settings>>(settings: T): T;
  persistChanges(): Promise<void>;
  fireChange(changes: Partial<Settings>, source: string): void;
  ensureTimezoneMatchesSystem(): Promise<void>;
  readonly lists: Pick<BlockLists, 'reconcileNoScanFromSync'>;
}

export interface AccountSyncOptions {
  getBackend?: () => SettingsBackend | null;
  timers?: Timers;
}

/**
 * Knows whose settings are in memory, and brings the row of that account into them. The row decides about every
 * setting, except for changes that it hasn't received yet.
 */
export class AccountSync {
  readonly unsent = new UnsentChanges();
  readonly row: AccountRow;
  readonly #owner: AccountSettingsOwner;
  readonly #timers: Timers;
  /** False since the computer slept or the session ended: the account may have gone on elsewhere. */
  #isRowKnown = true;

  constructor(
    owner: AccountSettingsOwner,
    { getBackend = getSupabaseClient, timers = systemTimers }: AccountSyncOptions = {},
  ) {
    this.#owner = owner;
    this.#timers = timers;
    this.row = new AccountRow(owner.services, getBackend);
  }

  // --- whose settings are in memory ---------------------------------------------------------------------------

  /** The settings are nobody's: the row of whoever is signed in has yet to come. */
  awaitsRow(): boolean {
    return this.#owner.settings.account_switch_pending === true;
  }

  /**
   * Settings without a last account (a fresh install, or one from before accounts were noted) count as this person's.
   */
  holdsSettingsOf(userId: string): boolean {
    const { last_user_id } = this.#owner.settings;
    return !this.awaitsRow() && (!last_user_id || last_user_id === userId);
  }

  /**
   * The id of the signed-in person, if the settings in memory are theirs. Changes made while nobody was signed in
   * then become theirs too.
   */
  userInForce(): string | null {
    const userId = this.row.sessionUserId();
    if (!userId || !this.holdsSettingsOf(userId)) return null;
    this.unsent.adoptSignedOut(userId);
    return userId;
  }

  // --- the account's row --------------------------------------------------------------------------------------

  /** Call it when the computer goes to sleep or wakes, or the session ends. */
  noteAbsence(): void {
    this.#isRowKnown = false;
  }

  /** Without a session only settings that are nobody's have no row to wait for. */
  knowsRow(): boolean {
    return this.row.sessionUserId() === null ? !this.#owner.settings.last_user_id : this.#isRowKnown;
  }

  /** Null when the row can't be had soon. */
  async read(userId: string): Promise<Partial<Settings> | null> {
    const row = await within(ROW_PATIENCE_MS, this.row.read(userId), this.#timers);
    if (row !== TIMED_OUT) return row;
    pullFailed(new Error(`no row within ${ROW_PATIENCE_MS} ms`));
    return null;
  }

  /**
   * Copies the row into the settings in one step, so that nobody signs in and nothing changes meanwhile. False when it
   * can't be applied.
   */
  apply(userId: string, row: Partial<Settings>): boolean {
    const { unsent } = this;
    const owner = this.#owner;
    const { settings } = owner;
    try {
      const wasOnboarded = settings.onboarding_completed === true;
      this.#forgetOutdatedCounts(userId, row);
      if (settings.streak_voided_by === userId) {
        if (row.streak === 0) delete settings.streak_voided_by;
        else unsent.note(userId, { streak: 0 });
      }
      this.#take(userId, row);
      if (wasOnboarded && settings.onboarding_completed !== true) {
        settings.onboarding_completed = true;
        unsent.note(userId, { onboarding_completed: true });
      }
      this.#isRowKnown = true;
      owner.commandRouter.countSpentDays(row.last_active_day ?? null);
      owner.commandRouter.refreshBlocksLeft();
      return true;
    } catch (error) {
      pullFailed(error);
      this.#isRowKnown = false;
      return false;
    }
  }

  /** Call it after these lists were sent: other devices may have changed them too. */
  async readLists(userId: string, keys: readonly string[]): Promise<void> {
    const { settings } = this.#owner;
    const row = await this.row.read(userId);
    if (!row || this.userInForce() !== userId) return;
    const isKnown = (key: string) =>
      isDeepStrictEqual(row[key as keyof Settings], settings[key as keyof Settings]);
    const news = without(row, (key) => !keys.includes(key) || isKnown(key));
    if (Object.keys(news).length === 0) return;
    this.#take(userId, news);
    this.tellEverybody();
    await this.#owner.persistChanges();
  }

  #take(userId: string, row: Partial<Settings>): void {
    const { unsent } = this;
    const owner = this.#owner;
    const { settings } = owner;
    const knownNames = listIn(settings, 'user_allowed_apps');
    const changed = unsent.overRead(userId, owner.normalizeSettings({ ...row }), row);
    Object.assign(settings, owner.normalizeSettings({ ...row, ...changed }));
    const accountNames = listIn(settings, 'user_allowed_apps');
    owner.lists.reconcileNoScanFromSync(knownNames);
    const edit = editBetween(accountNames, listIn(settings, 'user_allowed_apps'));
    if (edit) unsent.noteEdit(userId, 'user_allowed_apps', edit);
  }

  /** What this device counted and hasn't sent is out of date where another one has begun a later day. */
  #forgetOutdatedCounts(userId: string, row: Partial<Settings>): void {
    const { unsent } = this;
    const { spent_days, last_active_day, today_blocked_count = 0 } = this.#owner.settings;
    const accountDay = row.last_active_day ?? '';
    if (accountDay > (last_active_day ?? '')) unsent.forget(userId, COUNTERS);
    else if (accountDay > (firstUncounted(spent_days ?? {}) ?? accountDay)) unsent.forget(userId, ['streak']);
    if (accountDay !== last_active_day) return;
    // Another device may have written over what this one had counted.
    if ((row.today_blocked_count ?? 0) < today_blocked_count) unsent.note(userId, { today_blocked_count });
    else unsent.forget(userId, ['today_blocked_count']);
  }

  tellEverybody(): void {
    const { settings, commandRouter } = this.#owner;
    // Windows merge these into the settings they have: if the mark were left out here, it would stay set there.
    commandRouter.broadcastSettings({ ...settings, account_switch_pending: this.awaitsRow() }, {}, null);
  }
}
