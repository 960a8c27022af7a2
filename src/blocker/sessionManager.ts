import { ONE_DAY_MS, ONE_HOUR_MS } from '@workmosaic/shared';
import type { AppUsage, SessionData } from '../bridge/channels/session.ts';
import type { Stop } from '../platform/platform.ts';
import type { Clock } from '../utils/timers.ts';
import { isOwnProgram } from './ownNames.ts';

const UPDATE_EVERY_MS = 1000;
const CLEANUP_EVERY_MS = 6 * ONE_HOUR_MS;
const MOST_APPS = 50;
const APPS_KEPT = 30;

const longestFirst = (a: AppUsage, b: AppUsage) => b.totalTime - a.totalTime;

/** How long each application has had the focus since the program started. Nothing of it is stored. */
export class SessionManager {
  readonly #clock: Clock;
  readonly #stopCleaning: Stop;
  #stopUpdates: Stop | null = null;
  #usage = new Map<string, AppUsage>();
  #currentApp: string | null = null;
  #sessionStart: number;
  #lastFocusTime: number;
  #onUpdate: ((data: SessionData) => void) | null = null;

  constructor(clock: Clock) {
    this.#clock = clock;
    this.#sessionStart = this.#lastFocusTime = clock.now();
    this.#stopCleaning = clock.every(CLEANUP_EVERY_MS, () => this.#performPeriodicCleanup());
  }

  setUpdateCallback(onUpdate: (data: SessionData) => void): void {
    this.#onUpdate = onUpdate;
  }

  /** The updates begin with the first reader: sent to nobody, they would be most of what the program does at rest. */
  readAndFollow(): SessionData {
    this.#stopUpdates ??= this.#clock.every(UPDATE_EVERY_MS, () => {
      if (this.#currentApp !== null) this.#onUpdate?.(this.getSessionData());
    });
    return this.getSessionData();
  }

  /** Time in this program's own window counts for the application that the person came from. */
  handleFocusChange(appName: string, timestamp = this.#clock.now()) {
    this.#endStretch(timestamp);
    if (!isOwnProgram(appName)) this.#currentApp = appName;
    return { currentApp: this.#currentApp, sessionData: this.getSessionData() };
  }

  getSessionData(): SessionData {
    const currentApp = this.#currentApp;
    const nowMs = this.#clock.now();
    const currentSessionTime = currentApp === null ? 0 : Math.max(0, nowMs - this.#lastFocusTime);
    const usage = new Map(this.#usage);
    if (currentApp !== null) {
      const known = usage.get(currentApp) ?? { name: currentApp, totalTime: 0, sessions: 1, lastUsed: nowMs };
      usage.set(currentApp, { ...known, totalTime: known.totalTime + currentSessionTime });
    }
    const apps = [...usage.values()].sort(longestFirst);
    const totalTime = apps.reduce((sum, app) => sum + app.totalTime, 0);
    return { apps, totalTime, currentApp, sessionStart: this.#sessionStart, currentSessionTime };
  }

  resetSession(): SessionData {
    this.#usage.clear();
    this.#sessionStart = this.#lastFocusTime = this.#clock.now();
    return this.getSessionData();
  }

  onWindowClose(): void {
    this.#endStretch(this.#clock.now());
  }

  onWindowReopen(): SessionData {
    this.#lastFocusTime = this.#clock.now();
    return this.getSessionData();
  }

  cleanup(): void {
    this.#stopCleaning();
    this.#stopUpdates?.();
  }

  #endStretch(endMs: number): void {
    const name = this.#currentApp;
    const elapsedMs = endMs - this.#lastFocusTime;
    this.#lastFocusTime = endMs;
    if (name === null || elapsedMs <= 0) return;
    const { totalTime = 0, sessions = 0 } = this.#usage.get(name) ?? {};
    this.#usage.set(name, {
      name,
      totalTime: totalTime + elapsedMs,
      sessions: sessions + 1,
      lastUsed: this.#clock.now(),
    });
  }

  #performPeriodicCleanup(): void {
    const recent = [...this.#usage.values()].filter(
      ({ lastUsed }) => this.#clock.now() - lastUsed <= ONE_DAY_MS,
    );
    const kept = recent.length > MOST_APPS ? recent.sort(longestFirst).slice(0, APPS_KEPT) : recent;
    this.#usage = new Map(kept.map((app) => [app.name, app]));
  }
}
