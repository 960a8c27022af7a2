import type { AgentStatus, PermissionStatus } from '../bridge/channels/platform.ts';
import type { AppWindow, PowerMonitor } from '../platform/platform.ts';
import type { TrackingGateController } from '../sensing/trackingGate.ts';

/**
 * What this folder itself asks of each long-lived service. The composition owns one instance of each; a slot
 * stays null until its service exists, and whoever reads it asks at the moment of use.
 */
export interface Services {
  sessionManager: FocusTimeTracker;
  settingsManager: SettingsManager;
  analyticsManager: Cleanable & { getAppDistractionCount(appName: string): number };
  authManager: AuthManager;
  classifier: Cleanable;
  taskEventStore: LocalStore;
  blockStore: LocalStore;
  statsCache: object;
  updater: Cleanable & Updater;
  localServer: WindowConsumer & { stop(): Promise<void> };
  extensionManager: WindowConsumer;
  setupNudges: object;
  setupWindowController: { stop(): void };
  trackingGate: TrackingGateController;
  outcomeCapture: { stop(): void; store?: { close(): void } | null };
  teamLoops: TeamLoops;
  workItems: { stop(power: PowerMonitor): void };
  realtimeSubscriber: { stop(): Promise<void> };
  dayRolloverScheduler: { stop(): void };
  dailyEmailLoop: { stop(): void };
  walCheckpointLoop: { stop(): void };
  taskInference: TaskInference;
  telemetry: Telemetry;
  appIcons: AppIcons;
  loginAgent: LoginAgent;
  permissionManager: PermissionManager;
  deviceId: { getDeviceId(): string | null };
}

export type ServiceSlots = { [S in keyof Services]: Services[S] | null };

interface Cleanable {
  cleanup(): void;
}

export interface WindowConsumer {
  setMainWindow(window: AppWindow | null): void;
}

export interface FocusTimeTracker extends Cleanable {
  getSessionData(): unknown;
  onWindowClose(): void;
  onWindowReopen(): unknown;
}

export interface SettingsManager extends WindowConsumer {
  readonly settings: Readonly<Record<string, unknown>>;
  update(changes: Record<string, unknown>): Promise<unknown>;
}

export interface AuthManager {
  handleOAuthCallback(url: string): unknown;
}

export interface LocalStore {
  checkpoint(): { busy?: number; walFrames?: number | null } | null | undefined;
  close(): void;
}

export interface Updater {
  checkForUpdates(): Promise<unknown>;
}

export interface TeamLoops {
  stop(): void;
  flush(): Promise<unknown>;
  reportQuit(): Promise<unknown>;
}

/** The engine's facade; each getter answers null before the engine runs. */
export interface TaskInference {
  getSpanStore(): unknown;
  getLiveBlock(): unknown;
  getUserContextStore(): unknown;
  getProfileRunner(): unknown;
  getEditRunner(): unknown;
  shutdown(): void;
}

export interface Telemetry {
  captureFromMain(evt: string, props: Record<string, unknown>): Promise<boolean>;
  /** Gives up after a moment, so that a quit never waits for the network. */
  captureBeforeQuit(evt: string, props: Record<string, unknown>): Promise<boolean>;
  noteMainWindowHidden(): void;
  exportDiagnostics(ipcDeps: unknown): Promise<unknown>;
}

export interface AppIcons {
  getIconDataForApp(appName: string): Promise<Uint8Array | null>;
  openApp(appName: string): Promise<boolean>;
  flush(): void;
}

export interface LoginAgent {
  status(): Promise<AgentStatus>;
  openLoginItemsSettings(): Promise<boolean>;
  reconcile(enabled: boolean): Promise<{ ok: boolean; error: string }>;
}

export interface PermissionManager {
  hasAccessibilityPermission(forceFresh?: boolean): boolean;
  hasScreenRecordingPermission(forceFresh?: boolean): boolean;
  getPermissionStatus(): PermissionStatus;
}
