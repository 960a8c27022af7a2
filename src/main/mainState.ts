import type { AppWindow, Platform, Stop } from '../platform/platform.ts';
import type { ServiceSlots, Services } from './services.ts';

/** What the parts of this folder share: one object for the life of the process. */
export interface MainState {
  readonly platform: Platform;
  readonly services: ServiceSlots;
  /** Started by the login agent or another background flag: no window, no claim on the person's attention. */
  readonly isBackgroundMode: boolean;
  /** A real quit is under way; until then every close and quit request only hides the window. */
  isQuitting: boolean;
  mainWindow: AppWindow | null;
  blockerWindow: AppWindow | null;
  /** This launch's window arrangement is final; foreground requests wait for it. */
  bootWindowSettled: boolean;
  pendingForegroundReason: string | null;
  /** Starts the focus sensor and returns its stop. */
  startFocusSensor: (() => Stop) | null;
  focusChangeCleanup: Stop | null;
  onBreakEnded: ((durationMinutes?: number) => Promise<void>) | null;
  startTeamLoops: (() => Services['teamLoops']) | null;
}

const noServices: ServiceSlots = {
  sessionManager: null,
  settingsManager: null,
  analyticsManager: null,
  authManager: null,
  classifier: null,
  taskEventStore: null,
  blockStore: null,
  statsCache: null,
  updater: null,
  localServer: null,
  extensionManager: null,
  setupNudges: null,
  setupWindowController: null,
  trackingGate: null,
  outcomeCapture: null,
  teamLoops: null,
  workItems: null,
  realtimeSubscriber: null,
  dayRolloverScheduler: null,
  dailyEmailLoop: null,
  walCheckpointLoop: null,
  taskInference: null,
  telemetry: null,
  appIcons: null,
  loginAgent: null,
  permissionManager: null,
  deviceId: null,
};

export function createMainState(platform: Platform, isBackgroundMode: boolean): MainState {
  return {
    platform,
    services: { ...noServices },
    isBackgroundMode,
    isQuitting: false,
    mainWindow: null,
    blockerWindow: null,
    bootWindowSettled: false,
    pendingForegroundReason: null,
    startFocusSensor: null,
    focusChangeCleanup: null,
    onBreakEnded: null,
    startTeamLoops: null,
  };
}

/** The main window, unless there is none or it is gone. */
export function liveMainWindow(state: MainState): AppWindow | null {
  return state.mainWindow?.isDestroyed() === false ? state.mainWindow : null;
}
