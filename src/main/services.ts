import type { AuthManager, DesktopRealtimeSubscriber, DeviceId } from '../auth/index.ts';
import type { DayRolloverScheduler } from '../commands/index.ts';
import type { ExtensionManager, LocalServer } from '../localServer/index.ts';
import type { PowerMonitor } from '../platform/platform.ts';
import type {
  AppIcons,
  BrowserActions,
  FocusSensor,
  InstalledApps,
  NativeReaders,
  PermissionManager,
  RunningApps,
  TrackingGateController,
  WindowTitleReader,
} from '../sensing/index.ts';
import type { DesktopSettingsManager } from '../settings/index.ts';
import type { BlockStore, StatsCache, TaskEventStore, UserContextStore } from '../stats/index.ts';
import type { PipelineHub } from '../taskInference/index.ts';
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
