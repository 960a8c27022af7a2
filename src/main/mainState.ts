import type { AppWindow, Platform, Stop } from '../platform/platform.ts';
import type { Clock } from '../utils/timers.ts';
import type { ServiceSlots, Services } from './services.ts';

/** What the parts of this folder share: one object for the life of the process. */
export interface MainState {
  readonly platform: Platform;
  readonly services: ServiceSlots;
  /** The system's own, or one that jumps, for a day that is played. */
  readonly clock: Clock;
  /**
   * Started by the login agent, by a login item or with a background flag: no window, no claim on the person's attention.
   * Known once the platform is ready.
   */
  isBackgroundMode: boolean;
  /** Settles once the start is over, or waits for a file. Settled before it begins. */
  started: Promise<void>;
  /** The main window was shown at some time since the start. */
  wasWindowShown: boolean;
  /** A real quit is under way; until then every close and quit request only hides the window. */
  isQuitting: boolean;
  mainWindow: AppWindow | null;
  blockerWindow: AppWindow | null;
  /** The start waits for this file of the program, which is there but can't be read now. */
  unreadableFile: { path: string; stopWaiting: Stop } | null;
  /** This launch's window arrangement is final; foreground requests wait for it. */
  bootWindowSettled: boolean;
  pendingForegroundReason: string | null;
  /** Stops the focus sensor; null before its start. */
  focusChangeCleanup: Stop | null;
  /** The application in front; null while the sensor has told none. */
  frontApp: string | null;
  startTeamLoops: (() => Services['teamLoops']) | null;
}

export function createMainState(platform: Platform, clock: Clock): MainState {
  return {
    platform,
    services: {} as ServiceSlots,
    clock,
    isBackgroundMode: false,
    started: Promise.resolve(),
    wasWindowShown: false,
    isQuitting: false,
    mainWindow: null,
    blockerWindow: null,
    unreadableFile: null,
    bootWindowSettled: false,
    pendingForegroundReason: null,
    focusChangeCleanup: null,
    frontApp: null,
    startTeamLoops: null,
  };
}

/** The main window, unless there is none or it is gone. */
export function liveMainWindow(state: MainState): AppWindow | null {
  return state.mainWindow?.isDestroyed() === false ? state.mainWindow : null;
}

/** The blocker refuses every close: only this takes it away. */
export function removeBlockerWindow(state: MainState): void {
  state.blockerWindow?.destroy();
  state.blockerWindow = null;
}

/** For another person, and after a team's files were wiped: new loops know nothing of the old ones. */
export function restartTeamLoops({ services, startTeamLoops }: MainState): void {
  services.teamLoops?.stop();
  services.teamLoops = startTeamLoops?.();
}
