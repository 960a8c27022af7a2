import { join } from 'node:path';
import {
  type AiClassificationLevel,
  BaseSettingsManager,
  isTimeZone,
  namedHostTimezone,
  ONE_MINUTE_MS,
  type Schedule,
  type Settings,
} from '@workmosaic/shared';
import type { TaskEventRow, UnblockDay } from '../bridge/storeRows.ts';
import type { ExtensionServer, PushTarget, StatsCacheWriter, TimelineSync } from '../commands/index.ts';
import { type BackendWriteResult, CommandRouter, type RoutedSettings } from '../commands/index.ts';
import type { AppHost, Stop } from '../platform/platform.ts';
import type { NewTaskEventRow, TimelineSyncResult, Unblock } from '../stats/index.ts';
import type { WriteResult } from '../storage/index.ts';
import { systemTimers } from '../utils/timers.ts';
import { TIMED_OUT, within } from '../utils/within.ts';
import { AccountSwitch } from './accountSwitch.ts';
import type { AccountSyncOptions } from './accountSync.ts';
import { BlockLists } from './blockLists.ts';
import { BreakEndTimer } from './breakEndTimer.ts';
import type {
  SessionSource,
  SettingsCollaborators,
  TimelineStore,
  UnblockLedgerStore,
} from './collaborators.ts';
import { freshDefaults, ROUTER_ONLY_FIELDS } from './desktopDefaults.ts';
import { isVersionOlder } from './isVersionOlder.ts';
import { migrateLegacyKeys } from './migrateLegacyKeys.ts';
import { normalizeDesktopSettings } from './normalizeDesktopSettings.ts';
import { applyDefaultWaves, NO_SCAN_DEFAULT_WAVES } from './noScanList.ts';
import { SettingsFile } from './settingsFile.ts';
import { findSettingsFolder, SETTINGS_FILE } from './settingsFolder.ts';
import { readableSettings } from './settingsFromOutside.ts';
import { type BlockEvent, StoreGateway } from './storeGateway.ts';

const AI_LEVELS: readonly unknown[] = ['off', 'app_name', 'app_name_title'] satisfies AiClassificationLevel[];
const DEFAULT_AI_CACHE_MINUTES = 10;
const LONGEST_AI_CACHE_MINUTES = 24 * 60;
/** A person who starts over waits for the restart: the backend gets this long to hear of it. */
const RESET_WRITE_LIMIT_MS = 4000;
/** Keys of the account that are also written with `update`, past the router. */
const UPDATED_ACCOUNT_KEYS = ['streak', 'notifications_permission_confirmed'] as const;
/** How long such an `update` waits for the backend. It is short, because some are made while the program ends. */
const UPDATE_WRITE_LIMIT_MS = 2000;

const PERSIST_RETRY_MS = 30_000;

export interface SettingsManagerOptions extends AccountSyncOptions {
  app: Pick<AppHost, 'argv' | 'env' | 'packaged'> & {
    paths: Pick<AppHost['paths'], 'userData' | 'appData' | 'home'>;
  };
  getDeviceId?: () => string | null;
  cwd?: string;
  now?: () => number;
  /** The computer's time zone now; null where it names none that can be reckoned in. */
  hostTimezone?: () => string | null | Promise<string | null>;
  /** The stored settings were damaged, and the defaults hold in their place. */
  onDamaged?: () => void;
}

/**
 * The one owner of this device's settings. Every reader of the background process sees the live object; the file
 * follows each change. What must also reach the backend, the windows and the extensions goes through the command
 * router; `update` and the stamps below stay on this device.
 *
 * This class takes no further methods. A rule about a feature's own settings is a function in that feature's folder,
 * which reads `settings` and writes through `_dispatchSettingsUpdate` or `update`.
 */
export class DesktopSettingsManager extends BaseSettingsManager<Settings> implements RoutedSettings {
  readonly commandRouter: CommandRouter;
  readonly account: AccountSwitch;
  readonly lists: BlockLists;
  readonly collaborators: SettingsCollaborators = {
    authManager: null,
    mainWindow: null,
    localServer: null,
    statsCache: null,
    taskEventStore: null,
    blockStore: null,
    resetTaskAssembler: null,
  };
  readonly #options: SettingsManagerOptions;
  readonly #file: SettingsFile;
  readonly #stores: StoreGateway;
  readonly #breakEnd: BreakEndTimer;
  #stopWaitingToPersist: Stop | null = null;

  /** Fails when there is no folder for the settings file. */
  constructor(options: SettingsManagerOptions) {
    super();
    this.#options = options;
    const now = () => this.now();
    const { app, cwd = process.cwd() } = options;
    this.#file = new SettingsFile(
      join(findSettingsFolder({ paths: app.paths, argv: app.argv, env: app.env, cwd }), SETTINGS_FILE),
      () => this.#contentToStore(),
      {
        onUnsaved: () => this.collaborators.mainWindow?.push('settings-unsaved'),
        onDamaged: options.onDamaged,
      },
    );
    this.commandRouter = new CommandRouter({ settingsManager: this, now, timers: options.timers });
    this.#stores = new StoreGateway(this.collaborators, () => this.settings, now);
    this.#breakEnd = new BreakEndTimer(now, options.timers ?? systemTimers);
    this.account = new AccountSwitch(this, options);
    this.lists = new BlockLists(this);
  }

  protected override now(): number {
    return this.#options.now?.() ?? Date.now();
  }

  // --- the object and its file --------------------------------------------------------------------------------

  getDefaults(): Settings {
    return freshDefaults();
  }

  /** Fails with `UnreadableFile` when the settings are there but can't be read now. */
  override async initialize(): Promise<void> {
    await super.initialize();
    const { no_scan_list, no_scan_defaults_version } = this.settings;
    const wavesApplied = Number.isInteger(no_scan_defaults_version) ? no_scan_defaults_version : 0;
    if (wavesApplied >= NO_SCAN_DEFAULT_WAVES.length) return;
    applyDefaultWaves(no_scan_list, Math.max(0, wavesApplied));
    this.settings.no_scan_defaults_version = NO_SCAN_DEFAULT_WAVES.length;
    await this.persistChanges();
  }

  protected async migrateKeys(): Promise<void> {
    const stored = await this.#file.read();
    try {
      if (stored && migrateLegacyKeys(stored)) await this.#file.replace(stored);
    } catch (error) {
      console.error('[SETTINGS] Error during key migration:', error);
    }
  }

  protected async loadAll(): Promise<Settings> {
    const { unsent_settings, ...stored } = (await this.#file.read()) ?? {};
    this.account.sync.unsent.restore(unsent_settings);
    return this.normalizeSettings({ ...this.getDefaults(), ...readableSettings(stored) });
  }

  #contentToStore(): object {
    const { unsent } = this.account.sync;
    return unsent.isEmpty ? this.settings : { ...this.settings, unsent_settings: unsent.stored() };
  }

  /** Nothing to listen to: this process alone owns the file. */
  protected setupExternalChangeListener(): void {}

  /**
   * Writes the whole live object, whatever changed. Overlapping calls fold into one more write. Never fails: a folder
   * that takes no writes now is tried again.
   */
  async persistChanges(_changes?: Partial<Settings>): Promise<void> {
    if (!(await this.#file.save())) this.#persistLater();
  }

  #persistLater(): void {
    this.#stopWaitingToPersist ??= (this.#options.timers ?? systemTimers).after(
      PERSIST_RETRY_MS,
      async () => {
        this.#stopWaitingToPersist = null;
        if (!(await this.#file.saveAgain())) this.#persistLater();
      },
    );
  }

  override normalizeSettings<T extends Partial<Settings>>(settings: T): T {
    return normalizeDesktopSettings(super.normalizeSettings(settings));
  }

  getSettingsPath(): string {
    return this.#file.path;
  }

  getAllSettings(): Settings {
    return this.getSettings();
  }

  // --- the three ways of writing ------------------------------------------------------------------------------

  getCommandRouter(): CommandRouter {
    return this.commandRouter;
  }

  /** Memory, file, backend, windows and extensions. Dropped while an account switch runs. */
  async _dispatchSettingsUpdate(updates: Partial<Settings>): Promise<void> {
    await this.commandRouter.dispatch({ type: 'SETTINGS_UPDATE', updates }, { originIsRenderer: true });
  }

  /** The router's own way into memory and file. */
  applyCommandUpdate(changes: Partial<Settings>): void {
    if (typeof changes !== 'object' || changes === null) return;
    this.account.sender.noteListEdits(changes);
    Object.assign(this.settings, changes);
    this.fireChange(changes, 'command');
    void this.persistChanges();
  }

  /** Memory and file of this device only. */
  override async update(changes: Partial<Settings>, options: { silent?: boolean } = {}): Promise<void> {
    const misplaced = ROUTER_ONLY_FIELDS.filter((key) => key in changes);
    if (!this.#options.app.packaged && misplaced.length > 0) {
      console.warn(`[SettingsManager] update() on keys that the next pull reverts: ${misplaced.join(', ')}`);
    }
    const updated = super.update(changes, options);
    const ofAccount = UPDATED_ACCOUNT_KEYS.filter((key) => key in changes).map((key) => [key, changes[key]]);
    if (ofAccount.length > 0) await this.#writeWithin(Object.fromEntries(ofAccount), UPDATE_WRITE_LIMIT_MS);
    await updated;
  }

  /** Sends changes to the account's row and waits for it, though never longer than this. Never fails. */
  async #writeWithin(changes: Partial<Settings>, limitMs: number): Promise<void> {
    try {
      const answer = await within(
        limitMs,
        this.writeImmediate(changes),
        this.#options.timers ?? systemTimers,
      );
      const error = answer === TIMED_OUT ? 'timeout' : answer.error;
      if (error) console.warn('[SettingsManager] Not synced:', Object.keys(changes).join(', '), error);
    } catch (error) {
      console.error('[SettingsManager] Not synced:', Object.keys(changes).join(', '), error);
    }
  }

  /** Memory and file, without telling anybody: bookkeeping of this device. */
  #stamp(changes: Partial<Settings>): Promise<void> {
    Object.assign(this.settings, changes);
    return this.persistChanges();
  }

  // --- collaborators ------------------------------------------------------------------------------------------

  setAuthManager(authManager: SessionSource | null): void {
    this.collaborators.authManager = authManager;
  }

  setMainWindow(window: PushTarget | null): void {
    this.collaborators.mainWindow = window;
    this.commandRouter.setMainWindow(window);
  }

  setLocalServer(server: ExtensionServer | null): void {
    this.collaborators.localServer = server;
    this.commandRouter.setLocalServer(server);
  }

  setStatsCache(cache: StatsCacheWriter | null): void {
    this.collaborators.statsCache = cache;
    this.commandRouter.setStatsCache(cache);
  }

  setTaskEventStore(store: TimelineStore | null): void {
    this.collaborators.taskEventStore = store;
  }

  setBlockStore(store: UnblockLedgerStore | null): void {
    this.collaborators.blockStore = store;
  }

  setTaskAssemblerResetFn(reset: unknown): void {
    this.collaborators.resetTaskAssembler = typeof reset === 'function' ? (reset as () => void) : null;
  }

  // --- the account --------------------------------------------------------------------------------------------

  _resetSyncableFieldsToDefaults(): void {
    this.account.reset();
  }

  transitionToUser(newUserId: string): Promise<void> {
    return this.account.transitionToUser(newUserId);
  }

  whenTransitionSettled(): Promise<void> {
    return this.account.whenTransitionSettled();
  }

  pullFromSupabase(): Promise<boolean> {
    return this.account.pullFromSupabase();
  }

  writeImmediate(changes: Partial<Settings>): Promise<BackendWriteResult> {
    return this.account.sender.writeImmediate(changes);
  }

  knowsAccountRow(): boolean {
    return this.account.sync.knowsRow();
  }

  /** Puts the host's zone in place of another one, so that days are keyed as the person lives them. */
  async ensureTimezoneMatchesSystem(): Promise<void> {
    const { hostTimezone = namedHostTimezone } = this.#options;
    const named = await hostTimezone();
    const previous = this.settings.timezone;
    const timezone = named ?? (isTimeZone(previous) ? previous : 'UTC');
    if (previous === timezone) return;
    try {
      await this.commandRouter.dispatch({ type: 'SETTINGS_UPDATE', updates: { timezone } }, {});
      console.log(`[SettingsManager] timezone corrected: ${previous || '(unset)'} → ${timezone}`);
    } catch (error) {
      console.error('[SettingsManager] Could not correct the timezone:', error);
    }
  }

  // --- blocking -----------------------------------------------------------------------------------------------

  /** Whether blocking is in force now. */
  isActive(): boolean {
    const { enabled, schedule_enabled, schedule } = this.settings;
    if (enabled === false) return false;
    return schedule_enabled === false || !schedule || this.isWithinSchedule();
  }

  /** Whether blocking leaves an application alone, whatever the other lists say. */
  isAppInNoScanList(appName: string | null | undefined): boolean {
    return this.lists.isAppInNoScanList(appName);
  }

  /** Answers the schedule as sent; whether it was applied, the push that follows tells. */
  async setSchedule(schedule: Schedule | null | undefined): Promise<Schedule | null> {
    const { startTime, endTime, days } = schedule ?? {};
    const kept = schedule ? ({ startTime, endTime, days } as Schedule) : null;
    await this._dispatchSettingsUpdate({ schedule: kept });
    return kept;
  }

  async toggleSchedule(): Promise<boolean> {
    const schedule_enabled = !this.settings.schedule_enabled;
    await this._dispatchSettingsUpdate({ schedule_enabled });
    return schedule_enabled;
  }

  /** Ends the break at `endMs`, then calls `onEnd` with the minutes it lasted. */
  scheduleBreakEnd(endMs: number, onEnd: (durationMinutes: number | null) => unknown): void {
    const { current_break } = this.settings;
    const longestMs = (current_break?.duration ?? Number.POSITIVE_INFINITY) * ONE_MINUTE_MS;
    // With more left than it ever lasted, the clock was set back while the program was off.
    const soonestMs = Math.min(endMs, this.now() + longestMs);
    this.#breakEnd.schedule(soonestMs, {
      onEnd: () => void this.#expireBreak(onEnd),
      onMoved: (movedMs) => void this.#moveBreak(movedMs),
    });
    if (soonestMs < endMs) void this.#moveBreak(soonestMs);
  }

  async #moveBreak(endMs: number): Promise<void> {
    const { current_break: current } = this.settings;
    if (!current) return;
    const start_time = endMs - current.duration * ONE_MINUTE_MS;
    const current_break = { ...current, start_time, end_time: endMs };
    try {
      await this.update({ current_break });
    } catch (error) {
      console.error('[SettingsManager] Could not store the moved end of the break:', error);
    }
    this.commandRouter.broadcastSettings({ current_break });
  }

  /** Answers whether a break was running. */
  clearBreakEnd(): boolean {
    return this.#breakEnd.clear();
  }

  async #expireBreak(onEnd: (durationMinutes: number | null) => unknown): Promise<void> {
    const duration = this.settings.current_break?.duration ?? null;
    try {
      await this.endBreak();
    } catch (error) {
      console.error('[SettingsManager] Could not end the break:', error);
    }
    try {
      await onEnd(duration);
    } catch (error) {
      console.error('[SettingsManager] End-of-break handler failed:', error);
    }
  }

  // --- onboarding and what is shown once ----------------------------------------------------------------------

  isOnboardingCompleted(): boolean {
    return this.settings.onboarding_completed ?? false;
  }

  getOnboardingData(): Record<string, unknown> | null {
    return this.settings.onboarding_data ?? null;
  }

  markOnboardingCompleted(onboardingData: Record<string, unknown> | null = null): void {
    void this.#stamp({
      onboarding_completed: true,
      onboarding_data: onboardingData,
      onboarding_completed_at: this.now(),
      product_tour_state: 'pending',
    });
    // The flag is the account's: without this write the next pull would take it back.
    this.writeImmediate({ onboarding_completed: true }).then(
      ({ error }) => {
        if (error) console.warn('[SettingsManager] Onboarding not synced:', error);
      },
      (error) => console.error('[SettingsManager] Onboarding not synced:', error),
    );
  }

  async resetOnboarding(): Promise<void> {
    const stored = this.#stamp({
      onboarding_completed: false,
      onboarding_data: null,
      onboarding_completed_at: null,
      product_tour_state: null,
    });
    await this.#writeWithin({ onboarding_completed: false }, RESET_WRITE_LIMIT_MS);
    await stored;
  }

  /** Until onboarding ends the stamp follows the program: nobody is shown the notes of their first version. */
  reconcileWhatsNewStamp(currentVersion: string): void {
    if (this.isOnboardingCompleted() || this.settings.whats_new_seen_version === currentVersion) return;
    void this.#stamp({ whats_new_seen_version: currentVersion });
  }

  /** Installs that went through onboarding before the moment was kept count from this launch. */
  reconcileOnboardingCompletedAt(): void {
    if (!this.isOnboardingCompleted() || this.settings.onboarding_completed_at) return;
    void this.#stamp({ onboarding_completed_at: this.now() });
  }

  /** `notesVersion` is the release whose notes this build carries. */
  shouldShowWhatsNew(notesVersion: string): boolean {
    return this.isOnboardingCompleted() && isVersionOlder(this.settings.whats_new_seen_version, notesVersion);
  }

  markWhatsNewSeen(currentVersion: string): void {
    void this.#stamp({ whats_new_seen_version: currentVersion });
  }

  /** Installs that went through onboarding before there was a tour never see it. */
  reconcileProductTourStamp(): void {
    if (!this.isOnboardingCompleted() || this.settings.product_tour_state) return;
    void this.#stamp({ product_tour_state: 'seen' });
  }

  shouldShowProductTour(): boolean {
    return this.settings.product_tour_state === 'pending';
  }

  markProductTourSeen(): void {
    void this.#stamp({ product_tour_state: 'seen' });
  }

  // --- AI classification and extension enforcement ------------------------------------------------------------

  getAIClassificationLevel(): AiClassificationLevel {
    const { ai_classification_level: level, experimental_ai_enabled } = this.settings;
    if (AI_LEVELS.includes(level)) return level as AiClassificationLevel;
    // Earlier versions had a level "visual" above today's highest.
    if ((level as string) === 'visual') return 'app_name_title';
    return experimental_ai_enabled ? 'app_name_title' : 'off';
  }

  setAIClassificationLevel(level: AiClassificationLevel): AiClassificationLevel {
    if (!AI_LEVELS.includes(level)) throw new Error(`Invalid AI classification level: ${level}`);
    void this.#stamp({ ai_classification_level: level, experimental_ai_enabled: level !== 'off' });
    return level;
  }

  shouldCollectWindowTitles(): boolean {
    return this.getAIClassificationLevel() === 'app_name_title';
  }

  isExperimentalAIEnabled(): boolean {
    return this.getAIClassificationLevel() !== 'off';
  }

  setExperimentalAIEnabled(enabled: boolean): boolean {
    const level = this.getAIClassificationLevel();
    if (!enabled) this.setAIClassificationLevel('off');
    else this.setAIClassificationLevel(level === 'off' ? 'app_name_title' : level);
    return enabled;
  }

  getAICacheDurationMinutes(): number {
    return this.settings.ai_cache_duration_minutes ?? DEFAULT_AI_CACHE_MINUTES;
  }

  setAICacheDurationMinutes(minutes: number): number {
    const clamped = Math.min(LONGEST_AI_CACHE_MINUTES, Math.max(1, minutes));
    void this.#stamp({ ai_cache_duration_minutes: clamped });
    return clamped;
  }

  isExtensionEnforcementEnabled(): boolean {
    return this.settings.extension_enforcement_enabled === true;
  }

  getExtensionEnforcementCooldownMinutes(): number {
    return this.settings.extension_enforcement_cooldown_minutes ?? 5;
  }

  getEnforcementUnlockPhrase(): string {
    return this.settings.enforcement_unlock_phrase ?? '';
  }

  // --- this device's stores -----------------------------------------------------------------------------------

  insertBlockEvent(event: BlockEvent): Promise<WriteResult<{ changed: number }>> {
    return this.#stores.insertBlockEvent(event);
  }

  insertTaskEvent(event: NewTaskEventRow): Promise<WriteResult> {
    return this.#stores.insertTaskEvent(event);
  }

  deleteUserTaskEvents(request: { ids: string[] }): Promise<WriteResult<{ rows: TaskEventRow[] }>> {
    return this.#stores.deleteUserTaskEvents(request);
  }

  syncTimeline(sync: TimelineSync): Promise<TimelineSyncResult> {
    return this.#stores.syncTimeline(sync);
  }

  noteUnblock(unblock: Unblock): WriteResult<{ unblocksUsed: number | null }> {
    return this.#stores.noteUnblock(unblock);
  }

  getUnblockDay(localDate: string): UnblockDay | null {
    return this.#stores.getUnblockDay(localDate);
  }

  /** Unblocks left today by this device's ledger; null when it cannot answer, which never means unlimited. */
  computeBlocksLeft(): number | null {
    return this.#stores.computeBlocksLeft();
  }

  /** Puts the ledger's answer in place of whatever a pull or another account left in `blocks_left`. */
  refreshBlocksLeft(): number | null {
    const blocks_left = this.computeBlocksLeft();
    if (blocks_left === null || blocks_left === this.settings.blocks_left) return blocks_left;
    this.applyCommandUpdate({ blocks_left });
    this.commandRouter.broadcastSettings({ blocks_left });
    return blocks_left;
  }

  getDeviceId(): string | null {
    return this.#options.getDeviceId?.() ?? null;
  }
}
