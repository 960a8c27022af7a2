import { messageOf, ONE_MINUTE_MS } from '@workmosaic/shared';
import { getSupabaseClient } from '../auth/index.ts';
import type { ExtensionCatalogueRow } from '../bridge/channels/extensions.ts';
import type { AppWindow, Stop } from '../platform/platform.ts';
import { canonicalBrowserName } from '../sensing/index.ts';
import type { DesktopSettingsManager } from '../settings/index.ts';
import { type Clock, systemClock } from '../utils/timers.ts';
import type { LocalServer } from './localServer.ts';

/** Gives an extension that was just installed the time to find the program. */
const FIRST_CLAIM_DELAY_MS = 5000;
const DEFAULT_COOLDOWN_MINUTES = 5;

/** The part of the backend's data client that reads the catalogue of extensions. */
export interface CatalogueBackend {
  from(table: string): {
    select(columns: string): PromiseLike<{ data: unknown; error: { message: string } | null }>;
  };
}

type EnforcementSettings = Pick<DesktopSettingsManager, 'getSettings'>;

export interface ExtensionManagerOptions {
  getBackend?: () => CatalogueBackend;
  clock?: Clock;
}

/** Knows for which browsers there is an extension, and which of them the person has used since the program's start. */
export class ExtensionManager {
  cachedExtensions: ExtensionCatalogueRow[] = [];
  /** Epoch milliseconds of the last fetch that worked. */
  lastFetch: number | null = null;
  readonly detectedBrowsers = new Set<string>();
  lastEnforcementTime = 0;
  readonly #getBackend: () => CatalogueBackend;
  readonly #clock: Clock;
  #mainWindow: AppWindow | null = null;
  #localServer: Pick<LocalServer, 'requestWindowClaim'> | null = null;
  #stopRechecks: Stop | null = null;

  constructor({ getBackend = getSupabaseClient, clock = systemClock }: ExtensionManagerOptions = {}) {
    this.#getBackend = getBackend;
    this.#clock = clock;
  }

  setMainWindow(window: AppWindow | null): void {
    this.#mainWindow = window;
  }

  setLocalServer(server: Pick<LocalServer, 'requestWindowClaim'> | null): void {
    this.#localServer = server;
  }

  /** Keeps the previous list when the backend doesn't answer. */
  async fetchExtensions(): Promise<ExtensionCatalogueRow[]> {
    try {
      const columns = 'id, name, install_link, supports_profiles';
      const { data, error } = await this.#getBackend().from('extensions').select(columns);
      if (error) throw error;
      if (!Array.isArray(data)) throw new Error('The answer is no list');
      this.cachedExtensions = data;
      this.lastFetch = this.#clock.now();
    } catch (error) {
      console.error('[ExtensionManager] Could not fetch the catalogue:', messageOf(error));
    }
    return this.cachedExtensions;
  }

  getCachedExtensions(): ExtensionCatalogueRow[] {
    return this.cachedExtensions;
  }

  getDetectedBrowsers(): string[] {
    return [...this.detectedBrowsers];
  }

  /** The browser's catalogue name when it came to the front for the first time in this run, else null. */
  checkAppForBrowser(appName: string, windowTitle = ''): string | null {
    const browser = this.#catalogueName(appName);
    if (browser === null) return null;
    if (this.detectedBrowsers.has(browser)) {
      this.#requestClaim(browser, windowTitle);
      return null;
    }
    this.detectedBrowsers.add(browser);
    this.#mainWindow?.push('browser-detected', browser);
    if (this.#localServer) {
      this.#clock.after(FIRST_CLAIM_DELAY_MS, () => this.#requestClaim(browser, windowTitle));
    }
    return browser;
  }

  #catalogueName(appName: string): string | null {
    const browser = canonicalBrowserName(appName)?.toLowerCase();
    if (!browser) return null;
    const covers = (name: string) => name.includes(browser) || browser.includes(name);
    return this.cachedExtensions.find(({ name }) => covers(name.toLowerCase()))?.name ?? null;
  }

  recheckBrowser(browser: string): void {
    this.#requestClaim(browser, '');
  }

  /** The local server tells the pages whether the window is covered, so the result is only logged here. */
  #requestClaim(browser: string, windowTitle: string): void {
    this.#localServer?.requestWindowClaim(browser, windowTitle).then(
      (isCovered) =>
        console.log(`[ExtensionManager] ${browser} ${isCovered ? 'is covered' : 'is unclaimed'}`),
      (error) => console.error('[ExtensionManager] Window claim failed:', error),
    );
  }

  // --- enforcement --------------------------------------------------------------------------------------------

  /** Asks every detected browser for its extension again at regular intervals, if the settings want it. */
  startEnforcement(settingsManager: EnforcementSettings | null | undefined): void {
    this.stopEnforcement();
    const settings = settingsManager?.getSettings();
    if (!settings?.extension_enforcement_enabled) return;
    this.#stopRechecks = this.#clock.every(cooldownMs(settings), () => {
      for (const browser of this.detectedBrowsers) this.recheckBrowser(browser);
    });
  }

  stopEnforcement(): void {
    this.#stopRechecks?.();
    this.#stopRechecks = null;
  }

  /** Whether the person may be bothered about a missing extension now. A `true` starts the pause until the next time. */
  shouldEscalateEnforcement(settingsManager: EnforcementSettings): boolean {
    const settings = settingsManager.getSettings();
    if (!settings.onboarding_completed || !settings.extension_enforcement_enabled) return false;
    const nowMs = this.#clock.now();
    if (nowMs - this.lastEnforcementTime < cooldownMs(settings)) return false;
    this.lastEnforcementTime = nowMs;
    return true;
  }
}

const cooldownMs = (settings: { extension_enforcement_cooldown_minutes?: number }) =>
  (settings.extension_enforcement_cooldown_minutes || DEFAULT_COOLDOWN_MINUTES) * ONE_MINUTE_MS;
