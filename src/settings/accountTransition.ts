import { isDeepStrictEqual } from 'node:util';
import type { Settings } from '@workmosaic/shared';
import { getSupabaseClient } from '../auth/index.ts';
import { type BackendWriteResult, type CommandRouter, countDays, firstUncounted } from '../commands/index.ts';
import type { Stop } from '../platform/platform.ts';
import { logAppError } from '../utils/appErrorsLogger.ts';
import { systemTimers, type Timers } from '../utils/timers.ts';
import { TIMED_OUT, within } from '../utils/within.ts';
import {
  backendPayload,
  COUNTERS,
  isAccountList,
  resetAccountKeys,
  without,
  withoutCounters,
  withoutLists,
} from './accountKeys.ts';
import { AccountRow, type MergeResult, pullFailed, type SettingsBackend } from './accountRow.ts';
import type { BlockLists } from './blockLists.ts';
import type { SettingsCollaborators } from './collaborators.ts';
import { editBetween } from './listEdits.ts';
import { LOOK_AGAIN_MS, listIn, RecentListEdits } from './recentListEdits.ts';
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
  readonly lists: Pick<BlockLists, 'reconcileNoScanFromSync'>;
  getCommandRouter(): Pick<CommandRouter, 'beginTransition' | 'endTransition' | 'countSpentDays'> | null;
}

export interface AccountSyncOptions {
  getBackend?: () => SettingsBackend | null;
  timers?: Timers;
  now?: () => number;
}

/** The account's settings, with the count of absences at the time when they were read. */
interface ReadRow {
  values: Partial<Settings>;
  absences: number;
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
  private readonly recent: RecentListEdits;

  private chain: Promise<unknown> = Promise.resolve();
  /** The newest switch, until it is over. */
  private underWay: Switch | null = null;
  /** The id of the person for whom this process last dropped the previous account's settings. */
  private leftFor: string | null = null;
  private stopRetry: Stop | null = null;
  private stopWaitingToSend: Stop | null = null;
  private stopWaitingToLook: Stop | null = null;
  private stopWaitingForRow: Stop = () => {};
  /** Counts sleeps, wake-ups and ended sessions: after each, the row may be out of date until it is read again. */
  private absences = 0;
  private absencesAtRead = 0;

  constructor(
    owner: AccountSettingsOwner,
    { getBackend = getSupabaseClient, timers = systemTimers, now = Date.now }: AccountSyncOptions = {},
  ) {
    this.owner = owner;
    this.collaborators = owner.collaborators;
    this.timers = timers;
    this.row = new AccountRow(owner.collaborators, getBackend);
    this.recent = new RecentListEdits(now);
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
   * Tries again what the network refused, for whoever is signed in now: the switch, the reading of the row after waking,
   * or the sending of changes. Runs about every minute by itself; call it when the computer wakes.
   */
  async retryFailed(): Promise<void> {
    if (this.underWay) return;
    const userId = this.row.sessionUserId();
    if (userId && this.awaitsAccountRow()) await this.transitionToUser(userId);
    else if (userId && !this.knowsRow()) await this.pullAgain();
    else if (userId) this.sendUnsent();
    else if (this.awaitsAccountRow() || !this.unsent.isEmpty) this.scheduleRetry();
  }

  /** Call it when the computer goes to sleep or wakes, or the session ends: the account may go on elsewhere. */
  awaitRow(): void {
    this.absences += 1;
  }

  /** Without a session only settings that are nobody's have no row to wait for. */
  knowsRow(): boolean {
    return this.row.sessionUserId() === null
      ? !this.owner.settings.last_user_id
      : this.absencesAtRead === this.absences;
  }

  private async pullAgain(): Promise<void> {
    if (await this.enqueue(() => this.pull())) await this.noteNews();
  }

  private async noteNews(): Promise<void> {
    this.tellEverybody();
    // The row may hold the zone of another computer, or none yet.
    await this.owner.ensureTimezoneMatchesSystem();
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
    this.recent.forget();
    this.resetSyncableFieldsToDefaults();
    unsent.forgetSignedOut();
    // Without a network the person still finds what they last changed on this device.
    Object.assign(owner.settings, owner.normalizeSettings(unsent.over(userId, owner.settings)));
    owner.lists.reconcileNoScanFromSync();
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

  private async takeOver(move: Switch, row: ReadRow): Promise<void> {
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
    this.awaitRow();
    return new Promise((answer) => {
      let isLate = false;
      const stopTimer = this.timers.after(START_PATIENCE_MS, () => {
        isLate = true;
        answer(false);
      });
      void this.enqueue(async () => {
        const isPulled = await this.pull();
        stopTimer();
        answer(isPulled);
        if (isPulled && isLate) await this.noteNews();
      });
    });
  }

  private async pull(): Promise<boolean> {
    const userId = this.userInForce();
    const isCurrent = () => !this.underWay && this.row.sessionUserId() === userId;
    // The settings are somebody else's or nobody's: the sign-in event that follows starts the switch.
    if (!userId || !isCurrent()) return false;
    const row = await this.waitForRow(userId);
    if (row === null || !(await this.applyRow(userId, row, isCurrent))) {
      this.scheduleRetry();
      return false;
    }
    this.sendUnsent();
    return true;
  }

  private async waitForRow(userId: string): Promise<ReadRow | null> {
    const abandoned = new Promise<null>((resolve) => {
      this.stopWaitingForRow = () => resolve(null);
    });
    const { absences } = this;
    const row = await within(ROW_PATIENCE_MS, Promise.race([this.row.read(userId), abandoned]), this.timers);
    if (row !== TIMED_OUT) return row && { values: row, absences };
    pullFailed(new Error(`no row within ${ROW_PATIENCE_MS} ms`));
    return null;
  }

  /** Copies the row into the settings, but keeps the changes that the row hasn't received yet. */
  private async applyRow(
    userId: string,
    { values: row, absences }: ReadRow,
    isCurrent: () => boolean,
  ): Promise<boolean> {
    const { owner, unsent } = this;
    const { settings } = owner;
    if (!isCurrent()) return false;
    try {
      const wasOnboarded = settings.onboarding_completed === true;
      const shown = { ...settings };
      this.forgetOutdatedCounts(userId, row);
      if (settings.streak_voided_by === userId) {
        if (row.streak === 0) delete settings.streak_voided_by;
        else unsent.note(userId, { streak: 0 });
      }
      // Breaks are taken on one device and never written to the row: a break running on this device goes on.
      const { current_break: _, ...withoutBreak } = row;
      await owner.updateFromRemote({
        ...(owner.isOnBreak() ? withoutBreak : row),
        ...unsent.overRead(userId, owner.normalizeSettings({ ...row }), row),
      });
      this.recent.noteFromElsewhere(shown, settings);
      if (!isCurrent()) return false;
      if (wasOnboarded && settings.onboarding_completed !== true) {
        settings.onboarding_completed = true;
        unsent.note(userId, { onboarding_completed: true });
      }
      const isListChanged = this.joinNoScanNames(userId, shown.user_allowed_apps);
      this.absencesAtRead = absences;
      if (this.knowsRow()) owner.getCommandRouter()?.countSpentDays(row.last_active_day ?? null);
      await owner.persistChanges();
      if (!isCurrent()) return false;
      if (isListChanged) this.tellEverybody();
      await owner.refreshBlocksLeft();
      return isCurrent();
    } catch (error) {
      pullFailed(error);
      return false;
    }
  }

  /** What this device counted and hasn't sent is out of date where another one has begun a later day. */
  private forgetOutdatedCounts(userId: string, row: Partial<Settings>): void {
    const { unsent } = this;
    const { spent_days, last_active_day, today_blocked_count = 0 } = this.owner.settings;
    const accountDay = row.last_active_day ?? '';
    if (accountDay > (last_active_day ?? '')) unsent.forget(userId, COUNTERS);
    else if (accountDay > (firstUncounted(spent_days ?? {}) ?? accountDay)) unsent.forget(userId, ['streak']);
    if (accountDay !== last_active_day) return;
    // Another device may have written over what this one had counted.
    if ((row.today_blocked_count ?? 0) < today_blocked_count) unsent.note(userId, { today_blocked_count });
    else unsent.forget(userId, ['today_blocked_count']);
  }

  /** True when the device's own list changed. */
  private joinNoScanNames(userId: string, knownNames: readonly string[]): boolean {
    const { settings, lists } = this.owner;
    const accountNames = settings.user_allowed_apps ?? [];
    const { listChanged } = lists.reconcileNoScanFromSync(knownNames);
    const edit = editBetween(accountNames, settings.user_allowed_apps ?? []);
    if (edit) this.unsent.noteEdit(userId, 'user_allowed_apps', edit);
    return listChanged;
  }

  // --- changes that the row hasn't received ---------------------------------------------------------------------

  /**
   * Merges changed settings into the row of the person signed in now. One write follows the other. Call it in the
   * moment in which the settings change and are stored: the same write of the file then tells that they are unsent. Of
   * lists it sends what `noteListEdits` has noted.
   */
  writeImmediate(changes: Partial<Settings>): Promise<BackendWriteResult> {
    const userId = this.row.sessionUserId();
    const isForeign = userId !== null && this.userInForce() === null;
    const payload = backendPayload(changes);
    this.noteUnsent(userId, withoutLists(payload));
    return this.send(userId, payload, isForeign);
  }

  /** Call it before the lists among the changes take the place of those in memory. */
  noteListEdits(changes: Partial<Settings>): void {
    const userId = this.row.sessionUserId();
    if (userId !== null) this.userInForce();
    if (!this.mayNote(userId)) return;
    for (const key of Object.keys(changes).filter(isAccountList) as (keyof Settings)[]) {
      const edit = editBetween(listIn(this.owner.settings, key), listIn(changes, key));
      if (edit) this.unsent.noteEdit(userId, key, edit);
    }
  }

  private noteUnsent(userId: string | null, changes: Partial<Settings>): void {
    if (!this.mayNote(userId)) return;
    const { owner, unsent } = this;
    if (userId === null || this.holdsSettingsOf(userId)) unsent.note(userId, changes);
    // A count that didn't start from the account's own numbers says nothing about the account.
    else unsent.note(userId, withoutCounters(changes), owner.normalizeSettings(owner.getDefaults()));
  }

  /** Whether it is known to whose account a change belongs. */
  private mayNote(userId: string | null): boolean {
    if (userId !== null && this.holdsSettingsOf(userId)) return true;
    if (this.awaitsAccountRow()) return userId !== null && userId === this.leftFor;
    return userId === null && Boolean(this.owner.settings.last_user_id);
  }

  /** One key at a time: one that the backend refuses then holds up no other. */
  private sendUnsent(): void {
    const userId = this.userInForce();
    if (!userId) return;
    const values = this.unsent.over(userId, this.owner.settings);
    for (const key of this.unsent.waiting(userId)) {
      const changes = { [key]: values[key as keyof Settings] };
      if (Object.keys(this.sendable(userId, changes)).length === 0) continue;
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

  /**
   * What the account counts may have gone on elsewhere, so that waits for the row. An edit that takes back what has just
   * come from another device waits until that one looks for it no more.
   */
  private sendable(userId: string | null, changes: Partial<Settings>): Partial<Settings> {
    const sendable = this.knowsRow() ? changes : withoutCounters(changes);
    const waits = new Map(
      this.unsent.editsOf(userId).map(({ key, edit }) => [key as string, this.recent.waitFor(key, edit)]),
    );
    const longestMs = Math.max(0, ...waits.values());
    if (longestMs > 0) {
      this.stopWaitingToSend ??= this.timers.after(longestMs, () => {
        this.stopWaitingToSend = null;
        this.sendUnsent();
      });
    }
    return without(sendable, (key) => (waits.get(key) ?? 0) > 0);
  }

  private async send(
    userId: string | null,
    changes: Partial<Settings>,
    isForeign = false,
  ): Promise<BackendWriteResult> {
    const sent = this.sendable(userId, changes);
    if (!this.knowsRow()) this.scheduleRetry();
    const sending = this.unsent.startSending(userId, Object.keys(sent));
    const listKeys = sending.map(([key]) => key).filter(isAccountList);
    let result: MergeResult = { success: false };
    try {
      result = await this.row.merge(userId, {
        changes: sent,
        isForeign,
        ...(userId && listKeys.length > 0 && { listsFor: (row) => this.listsOver(userId, row, listKeys) }),
      });
      return result;
    } finally {
      await this.finishSending(userId, sending, result);
    }
  }

  private listsOver(userId: string, row: Partial<Settings>, keys: readonly string[]): Partial<Settings> {
    const lists = this.unsent.over(userId, this.owner.normalizeSettings({ ...row }), row);
    return Object.fromEntries(Object.entries(lists).filter(([key]) => keys.includes(key)));
  }

  private async finishSending(
    userId: string | null,
    sending: Sending,
    { success, lists = {} }: MergeResult,
  ): Promise<void> {
    if (sending.length === 0) return;
    const { settings } = this.owner;
    this.unsent.endSending(userId, sending, success);
    if (!success) return this.scheduleRetry();
    if (userId !== null && userId === this.userInForce()) {
      for (const [key, change] of sending)
        if ('edit' in change) this.recent.noteWritten(key, change.edit, lists);
      this.lookAgainSoon();
      this.takeLists(userId, lists);
    }
    const isStreakReceived = sending.some(([key]) => key === 'streak');
    if (isStreakReceived && settings.streak_voided_by === userId) delete settings.streak_voided_by;
    // The backend answers: the rest need not wait for the next retry.
    this.sendUnsent();
    await this.owner.persistChanges();
  }

  private lookAgainSoon(): void {
    if (!this.recent.hasWritten()) return;
    this.stopWaitingToLook ??= this.timers.after(LOOK_AGAIN_MS, () => {
      this.stopWaitingToLook = null;
      this.lookAgain().catch((error) => console.warn('[SettingsManager] Lists not read again:', error));
    });
  }

  /** Puts back into the row what another device has overwritten, which had read it before this one wrote. */
  private async lookAgain(): Promise<void> {
    const userId = this.userInForce();
    if (!userId || !this.recent.hasWritten()) return;
    const listsFor = (row: Partial<Settings>) => {
      const written = new UnsentChanges();
      for (const { key, edit } of this.recent.overwrittenIn(row)) written.noteEdit(userId, key, edit);
      return written.over(userId, this.owner.normalizeSettings({ ...row }), row);
    };
    const { success, lists = {} } = await this.row.merge(userId, { changes: {}, listsFor, isForeign: false });
    if (userId !== this.userInForce()) return;
    this.lookAgainSoon();
    if (!success || Object.keys(lists).length === 0) return;
    this.takeLists(userId, lists);
    await this.owner.persistChanges();
  }

  /** Another device may have changed the lists too. */
  private takeLists(userId: string, sent: Partial<Settings>): void {
    const { settings } = this.owner;
    const lists = { ...sent, ...this.listsOver(userId, sent, Object.keys(sent)) };
    const isNews = Object.keys(lists).some(
      (key) => !isDeepStrictEqual(settings[key as keyof Settings], lists[key as keyof Settings]),
    );
    if (!isNews) return;
    const { user_allowed_apps: knownNames } = settings;
    this.recent.noteFromElsewhere(settings, lists);
    Object.assign(settings, lists);
    if (lists.user_allowed_apps) this.joinNoScanNames(userId, knownNames);
    this.tellEverybody();
  }

  /** Call it before the streak is cleared: until the row has heard of that, no pull brings the old one back. */
  noteStreakVoided(): void {
    const { settings } = this.owner;
    settings.streak_voided_by = this.row.sessionUserId() ?? undefined;
    // The days until now belong to the streak that is given up.
    settings.spent_days = countDays(0, settings.spent_days ?? {}).days;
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
