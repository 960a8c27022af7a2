import { join } from 'node:path';
import {
  BaseSettingsManager,
  type CommonSettings,
  isTimeZone,
  namedHostTimezone,
  type Settings,
} from '@workmosaic/shared';
import {
  type BackendWriteResult,
  CommandRouter,
  type PushTarget,
  type RoutedSettings,
  type SurroundingServices,
} from '../commands/index.ts';
import type { AppHost, Stop } from '../platform/platform.ts';
import { systemTimers, type Timers } from '../utils/timers.ts';
import { TIMED_OUT, within } from '../utils/within.ts';
import { AccountSwitch } from './accountSwitch.ts';
import type { AccountSyncOptions } from './accountSync.ts';
import { BlockLists } from './blockLists.ts';
import { BreakEnd } from './breakEnd.ts';
import { freshDefaults } from './desktopDefaults.ts';
import { migrateLegacyKeys } from './migrateLegacyKeys.ts';
import { normalizeDesktopSettings } from './normalizeDesktopSettings.ts';
import { applyDefaultWaves, NO_SCAN_DEFAULT_WAVES } from './noScanList.ts';
import { SettingsFile } from './settingsFile.ts';
import { findSettingsFolder, SETTINGS_FILE } from './settingsFolder.ts';
import { readableSettings } from './settingsFromOutside.ts';

const PERSIST_RETRY_MS = 30_000;

/** What never leaves this device, so that nobody has to hear of a change. */
type DeviceSettings = Omit<Settings, Exclude<keyof CommonSettings, 'blocks_left' | 'current_break'>>;

export interface SettingsManagerOptions extends AccountSyncOptions {
  app: Pick<AppHost, 'argv' | 'env'> & {
    paths: Pick<AppHost['paths'], 'userData' | 'appData' | 'home'>;
  };
  services: SurroundingServices;
  getMainWindow(): PushTarget | null;
  cwd?: string;
  now?: () => number;
  /** The computer's time zone now; null where it names none that can be reckoned in. */
  hostTimezone?: () => string | null | Promise<string | null>;
  /** The stored settings were damaged, and the defaults hold in their place. */
  onDamaged?: () => void;
}

/**
 * The one owner of this device's settings. Every reader of the background process sees the live object; the file
 * follows each change.
 *
 * This class takes no further methods. A rule about a feature's own settings is a function in that feature's folder,
 * which reads `settings` and writes through `_dispatchSettingsUpdate` or `update`.
 */
export class DesktopSettingsManager extends BaseSettingsManager<Settings> implements RoutedSettings {
  readonly services: SurroundingServices;
  readonly commandRouter: CommandRouter;
  readonly account: AccountSwitch;
  readonly lists: BlockLists;
  readonly breakEnd: BreakEnd;
  readonly #options: SettingsManagerOptions;
  readonly #timers: Timers;
  readonly #file: SettingsFile;
  #stopWaitingToPersist: Stop | null = null;

  /** Fails when there is no folder for the settings file. */
  constructor(options: SettingsManagerOptions) {
    super();
    const { app, services, getMainWindow, onDamaged, cwd = process.cwd(), timers = systemTimers } = options;
    this.#options = options;
    this.#timers = timers;
    this.services = services;
    this.#file = new SettingsFile(
      join(findSettingsFolder({ paths: app.paths, argv: app.argv, env: app.env, cwd }), SETTINGS_FILE),
      () => this.#contentToStore(),
      { onUnsaved: () => getMainWindow()?.push('settings-unsaved'), onDamaged },
    );
    const now = () => this.now();
    this.commandRouter = new CommandRouter({ settingsManager: this, services, getMainWindow, now, timers });
    this.account = new AccountSwitch(this, options);
    this.lists = new BlockLists(this);
    this.breakEnd = new BreakEnd(this, timers);
  }

  override now(): number {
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
    this.#stopWaitingToPersist ??= this.#timers.after(PERSIST_RETRY_MS, async () => {
      this.#stopWaitingToPersist = null;
      if (!(await this.#file.saveAgain())) this.#persistLater();
    });
  }

  override normalizeSettings<T extends Partial<Settings>>(settings: T): T {
    return normalizeDesktopSettings(super.normalizeSettings(settings));
  }

  getSettingsPath(): string {
    return this.#file.path;
  }

  // --- changes ------------------------------------------------------------------------------------------------

  getCommandRouter(): CommandRouter {
    return this.commandRouter;
  }

  /** Memory, file, the account's row, windows and extensions. Dropped while an account switch runs. */
  async _dispatchSettingsUpdate(updates: Partial<Settings>): Promise<void> {
    await this.commandRouter.dispatch({ type: 'SETTINGS_UPDATE', updates }, { originIsRenderer: true });
  }

  /** Memory at once, the file and the account's row behind it. The answer is the row's; it never fails. */
  change(changes: Partial<Settings>): Promise<BackendWriteResult> {
    return this.account.sender.change(changes);
  }

  /** `change` that waits for the file, and no longer than this for the row: the program ends behind it. */
  async changeBeforeEnd(changes: Partial<Settings>, limitMs: number): Promise<void> {
    const answer = await within(limitMs, this.change(changes), this.#timers);
    const error = answer === TIMED_OUT ? 'timeout' : answer.error;
    if (error) console.warn('[SettingsManager] Not synced:', Object.keys(changes).join(', '), error);
    await this.persistChanges();
  }

  /** Memory and file: what stays on this device needs no more. */
  override update(changes: Partial<DeviceSettings>, options?: { silent?: boolean }): Promise<void> {
    return super.update(changes, options);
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
      await this._dispatchSettingsUpdate({ timezone });
      console.log(`[SettingsManager] timezone corrected: ${previous || '(unset)'} → ${timezone}`);
    } catch (error) {
      console.error('[SettingsManager] Could not correct the timezone:', error);
    }
  }

  /** Whether blocking is in force now. */
  isActive(): boolean {
    const { enabled, schedule_enabled, schedule } = this.settings;
    if (enabled === false) return false;
    return schedule_enabled === false || !schedule || this.isWithinSchedule();
  }
}
