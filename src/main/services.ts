import type { AuthManager } from '../auth/authManager.ts';
import type { DesktopRealtimeSubscriber } from '../auth/desktopRealtimeSubscriber.ts';
import type { DeviceId } from '../auth/deviceId.ts';
import type { DayRolloverScheduler } from '../commands/dayRollover.ts';
import type { ExtensionManager } from '../localServer/extensionManager.ts';
import type { LocalServer } from '../localServer/localServer.ts';
import type { PowerMonitor } from '../platform/platform.ts';
import type { AppIcons } from '../sensing/appIcons.ts';
import type { BrowserActions } from '../sensing/browserActions.ts';
import type { FocusSensor } from '../sensing/focusSensor.ts';
import type { InstalledApps } from '../sensing/installedApps.ts';
import type { NativeReaders } from '../sensing/nativeAddons.ts';
import type { PermissionManager } from '../sensing/permissionManager.ts';
import type { RunningApps } from '../sensing/runningApps.ts';
import type { TrackingGateController } from '../sensing/trackingGate.ts';
import type { WindowTitleReader } from '../sensing/windowTitles.ts';
import type { DesktopSettingsManager } from '../settings/desktopSettingsManager.ts';
import type { BlockStore } from '../stats/blockStore.ts';
import type { StatsCache } from '../stats/statsCache.ts';
import type { TaskEventStore } from '../stats/taskEventStore.ts';
import type { UserContextStore } from '../stats/userContextStore.ts';
import type { PipelineHub } from '../taskInference/pipelineHub.ts';
import type { BackgroundAgent } from './loginAgent/backgroundAgent.ts';
import type { WorkmosaicUpdater } from './updates/workmosaicUpdater.ts';

/**
 * Every long-lived service. The composition owns one instance of each; a slot stays null until its service exists,
 * and whoever reads it asks at the moment of use. Those that are still to come are described by what this folder
 * asks of them.
 */
export interface Services {
  sessionManager: FocusTimeTracker;
  settingsManager: DesktopSettingsManager;
  analyticsManager: FocusAnalytics;
  authManager: AuthManager;
  classifier: Classifier;
  taskEventStore: TaskEventStore;
  blockStore: BlockStore;
  statsCache: StatsCache;
  updater: WorkmosaicUpdater;
  localServer: LocalServer;
  extensionManager: ExtensionManager;
  setupNudges: { onFocusChange(appName: string): void };
  setupWindowController: { stop(): void };
  trackingGate: TrackingGateController;
  outcomeCapture: { stop(): void; store?: { close(): void } | null };
  teamLoops: TeamLoops;
  workItems: { stop(power: PowerMonitor): void };
  realtimeSubscriber: DesktopRealtimeSubscriber;
  dayRolloverScheduler: DayRolloverScheduler;
  dailyEmailLoop: { stop(): void };
  walCheckpointLoop: { stop(): void };
  taskInference: PipelineHub;
  userContextStore: UserContextStore;
  telemetry: Telemetry;
  appIcons: AppIcons;
  loginAgent: BackgroundAgent;
  permissionManager: PermissionManager;
  deviceId: DeviceId;
  installedApps: InstalledApps;
  runningApps: RunningApps;
  browserActions: BrowserActions;
  nativeReaders: NativeReaders;
  focusSensor: FocusSensor;
  /** Null on systems that cannot tell. */
  readWindowTitle: WindowTitleReader;
}

export type ServiceSlots = { [S in keyof Services]: Services[S] | null };

export interface FocusTimeTracker {
  setUpdateCallback(listener: (sessionData: unknown) => void): void;
  handleFocusChange(appName: string, nowMs: number): { sessionData: unknown };
  getSessionData(): unknown;
  onWindowClose(): void;
  onWindowReopen(): unknown;
  cleanup(): void;
}

export interface FocusAnalytics {
  /** Epoch milliseconds; the duration in milliseconds. */
  recordFocusSession(appName: string, startTime: number, endTime: number, duration: number): void;
  getAppDistractionCount(appName: string): number;
  cleanup(): void;
}

export interface Classifier {
  handleFocusChange(appName: string, nowMs: number, processId: number | null): Promise<unknown>;
  /** Judges the application in front once more. */
  recheckCurrentApp(): Promise<unknown>;
  cleanup(): void;
}

export interface TeamLoops {
  stop(): void;
  kickPusher(): Promise<unknown>;
  flush(): Promise<unknown>;
  reportQuit(): Promise<unknown>;
}

export interface Telemetry {
  captureFromMain(evt: string, props: Record<string, unknown>): Promise<boolean>;
  /** Gives up after a moment, so that a quit never waits for the network. */
  captureBeforeQuit(evt: string, props: Record<string, unknown>): Promise<boolean>;
  noteMainWindowHidden(): void;
  noteOnboardingCompleted(): void;
}
