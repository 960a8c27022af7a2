import { calculateBackoffDelay } from '@workmosaic/shared';
import type { Stop } from '../platform/platform.ts';
import type { Timers } from '../utils/timers.ts';
import { logAuthEvent } from './authEventsLogger.ts';

export const REFRESH_RETRY_BASE_MS = 30_000;
export const REFRESH_RETRY_MAX_MS = 600_000;
/**
 * A request lost on its way may have been served: the service then answers the same successor for a few seconds
 * more, and later takes the old token for a stolen one.
 */
export const REFRESH_RETRY_FAST_MS = 2000;

const SHORTEST_DELAY_MS = 60_000;
/** The longest wait that the system's timers take. */
const LONGEST_DELAY_MS = 2 ** 31 - 1;
const ASSUMED_LIFETIME_SEC = 3600;
const WATCHDOG_MS = 60_000;

export interface RefreshedSession {
  refresh(): Promise<boolean>;
  /** Null when the session says nothing of its expiry. */
  remainingSec(): number | null;
  /** How long before its expiry the session is refreshed. */
  marginSec(): number;
  canRefresh(): boolean;
  isRefreshing(): boolean;
}

/** When a session is refreshed: shortly before it expires, after failures ever more rarely, and never in sleep. */
export class RefreshSchedule {
  readonly #timers: Timers;
  readonly #session: RefreshedSession;
  #consecutiveTransientFailures = 0;
  #lastFailureWasNetworkLevel = false;
  #refreshInterval: Stop | null = null;
  #isRetryArmed = false;
  #rearmWatchdog: Stop | null = null;
  #systemSuspended = false;

  constructor(timers: Timers, session: RefreshedSession) {
    this.#timers = timers;
    this.#session = session;
  }

  start(): void {
    this.stop();
    if (!this.#session.canRefresh()) return;
    const remainingSec = this.#session.remainingSec() ?? ASSUMED_LIFETIME_SEC;
    this.#arm(Math.max((remainingSec - this.#session.marginSec()) * 1000, SHORTEST_DELAY_MS));
  }

  stop(): void {
    this.#refreshInterval?.();
    this.#refreshInterval = null;
    this.#isRetryArmed = false;
  }

  /**
   * Schedules the next refresh after one has succeeded. If the computer has fallen asleep meanwhile, its wake does
   * that.
   */
  continue(): void {
    if (!this.#systemSuspended) this.start();
  }

  get isBackingOff(): boolean {
    return this.#consecutiveTransientFailures > 0;
  }

  noteSuccess(): void {
    this.#consecutiveTransientFailures = 0;
  }

  /** Returns how many failures there have been in a row. */
  noteFailure(isNetworkLevel: boolean): number {
    this.#lastFailureWasNetworkLevel = isNetworkLevel;
    this.#consecutiveTransientFailures += 1;
    // Others asked for this refresh, and until the next one they get the old token. By a slow clock that is hours away.
    const isWaiting = this.#refreshInterval !== null && !this.#systemSuspended;
    if (isWaiting && !this.#isRetryArmed) this.#scheduleTransientRetry();
    return this.#consecutiveTransientFailures;
  }

  #arm(delayMs: number): void {
    this.stop();
    this.#refreshInterval = this.#timers.after(Math.min(delayMs, LONGEST_DELAY_MS), () => {
      this.#refreshInterval = null;
      this.#isRetryArmed = false;
      void this.#refreshNow();
    });
  }

  async #refreshNow(): Promise<void> {
    const isRefreshed = await this.#session.refresh().catch((error) => {
      console.error('[AUTH] Refresh failed:', error);
      return false;
    });
    if (!isRefreshed && this.#session.canRefresh() && !this.#systemSuspended) this.#scheduleTransientRetry();
  }

  #scheduleTransientRetry(): void {
    const attempt = Math.max(0, this.#consecutiveTransientFailures - 1);
    this.#arm(
      this.#lastFailureWasNetworkLevel && attempt === 0
        ? REFRESH_RETRY_FAST_MS
        : calculateBackoffDelay(attempt, REFRESH_RETRY_BASE_MS, REFRESH_RETRY_MAX_MS),
    );
    this.#isRetryArmed = true;
  }

  suspend(): void {
    this.#systemSuspended = true;
  }

  resume(): void {
    this.#systemSuspended = false;
  }

  /** Bounds how long refreshing stays stopped when the screen was locked and no unlock is ever reported. */
  startWatchdog(): void {
    this.#rearmWatchdog ??= this.#timers.every(WATCHDOG_MS, () => {
      const isStopped = !this.#refreshInterval && !this.#session.isRefreshing();
      if (!isStopped || this.#systemSuspended || !this.#session.canRefresh()) return;
      logAuthEvent({ evt: 'refresh_rearmed' });
      this.start();
    });
  }

  stopWatchdog(): void {
    this.#rearmWatchdog?.();
    this.#rearmWatchdog = null;
  }
}
