import type { AppHost, Stop, SystemTools, UpdateClient } from '../../platform/platform.ts';
import { logAppError } from '../../utils/appErrorsLogger.ts';
import { rootCauseOf } from '../../utils/fetchBackend.ts';
import type { Timers } from '../../utils/timers.ts';
import { stopBundlePlugins } from './stopBundlePlugins.ts';

const FIRST_CHECK_MS = 30_000;
export const POLL_INTERVAL_MS = 6 * 3_600_000;

export interface UpdaterNeeds {
  app: Pick<AppHost, 'os' | 'packaged' | 'paths'>;
  /** Downloads what it finds, and reports it only with the publisher's signature found good. */
  updates: UpdateClient;
  tools: SystemTools;
  timers: Timers;
}

/** Keeps the program current by itself: a new version is installed as soon as it is there. */
export class WorkmosaicUpdater {
  readonly #needs: UpdaterNeeds;
  #beforeQuitAndInstall: (() => Stop) | null = null;
  /** Undoes what was done for a quit that installs. */
  #stay: Stop | null = null;
  readonly #stops: Stop[] = [];
  #isChecking = false;

  constructor(needs: UpdaterNeeds) {
    this.#needs = needs;
    this.#stops.push(
      needs.updates.onDownloaded(() => this.#install()),
      needs.updates.onError((error) => {
        logAppError('updater_failed', { phase: 'download', message: rootCauseOf(error) });
        this.#stay?.();
        this.#stay = null;
      }),
    );
  }

  /** Runs right before the quit that installs. Its answer is called when nothing could be installed. */
  onBeforeQuitAndInstall(hook: () => Stop): void {
    this.#beforeQuitAndInstall = hook;
  }

  /** The client's answer, or null when the check failed. */
  async checkForUpdates(): ReturnType<UpdateClient['check']> {
    try {
      return await this.#needs.updates.check();
    } catch (error) {
      const message = rootCauseOf(error);
      console.error('[UPDATER] Update check failed:', message);
      logAppError('updater_failed', { phase: 'check', message });
      return null;
    }
  }

  startPeriodicChecks(): void {
    if (this.#isChecking) return;
    this.#isChecking = true;
    const { timers } = this.#needs;
    const check = () => void this.checkForUpdates();
    this.#stops.push(timers.after(FIRST_CHECK_MS, check), timers.every(POLL_INTERVAL_MS, check));
  }

  cleanup(): void {
    for (const stop of this.#stops.splice(0)) stop();
  }

  #install(): void {
    console.log('[UPDATER] Update downloaded, restarting to install...');
    this.#stay = this.#beforeQuitAndInstall?.() ?? null;
    const { app, updates, tools } = this.#needs;
    if (app.os === 'darwin' && app.packaged) stopBundlePlugins(app.paths.executable, tools);
    updates.quitAndInstall();
  }
}
