import { namedHostTimezone, ONE_MINUTE_MS } from '@workmosaic/shared';
import type { Stop } from '../platform/platform.ts';
import { logAppError } from '../utils/appErrorsLogger.ts';
import { systemTimers, type Timers } from '../utils/timers.ts';
import type { CommandRouter } from './commandRouter.ts';

/** Short enough for a new day to begin on time, and no timer has to be aimed at midnight. */
export const TICK_INTERVAL_MS = 5 * ONE_MINUTE_MS;

export type RolloverResult = { rolled: true } | { rolled: false; reason: 'no_router' | 'dispatch_error' };

interface RouterOwner {
  getCommandRouter(): Pick<CommandRouter, 'dispatch'> | null;
}

/** Lets the router begin a new local day if one has come. "rolled" means that it was asked. */
export async function checkAndRollover(
  settingsManager: RouterOwner | null | undefined,
): Promise<RolloverResult> {
  try {
    const router = settingsManager?.getCommandRouter();
    if (!router) return { rolled: false, reason: 'no_router' };
    await router.dispatch({ type: 'DAY_ROLLOVER' }, {});
    return { rolled: true };
  } catch (error) {
    console.error('[DayRollover] Check failed:', error);
    logAppError('day_rollover_failed', { stage: 'dispatch' });
    return { rolled: false, reason: 'dispatch_error' };
  }
}

interface DayKeeper extends RouterOwner {
  ensureTimezoneMatchesSystem(): Promise<void>;
}

type ZoneReader = () => string | null | Promise<string | null>;

/** As often as the pages do, or they would show another day than they are told of. */
const ZONE_LOOK_MS = ONE_MINUTE_MS;

/** Checks at once, for a day that turned while the program did not run, and then every five minutes. */
export class DayRolloverScheduler {
  readonly #settingsManager: DayKeeper;
  readonly #timers: Timers;
  readonly #zoneNow: ZoneReader;
  #stopTicking: Stop | null = null;

  constructor(
    settingsManager: DayKeeper,
    timers: Timers = systemTimers,
    zoneNow: ZoneReader = namedHostTimezone,
  ) {
    this.#settingsManager = settingsManager;
    this.#timers = timers;
    this.#zoneNow = zoneNow;
  }

  start(): void {
    if (this.#stopTicking) return;
    let zone: string | null = null;
    const check = () => void checkAndRollover(this.#settingsManager);
    const followZone = async () => {
      const previous = zone;
      zone = (await this.#zoneNow()) ?? previous;
      // On a journey, a computer learns of the new zone only once it is online, some time after it woke up. One that
      // stays where it is leaves alone what another computer of the same account has set.
      if (previous === null || zone === previous) return;
      await this.#settingsManager.ensureTimezoneMatchesSystem();
      check();
    };
    void followZone();
    check();
    const stops = [
      this.#timers.every(ZONE_LOOK_MS, () => void followZone()),
      this.#timers.every(TICK_INTERVAL_MS, check),
    ];
    this.#stopTicking = () => {
      for (const stop of stops) stop();
    };
  }

  stop(): void {
    this.#stopTicking?.();
    this.#stopTicking = null;
  }
}
