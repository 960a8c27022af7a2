import type { RequestChannel } from '../bridge/channels.ts';
import type { ChannelRegistry } from '../platform/platform.ts';
import type { IpcDeps } from './ipcDeps.ts';
import type { MainState } from './mainState.ts';
import type { Notifications } from './notifications.ts';
import type { LoadStepName, ReleaseName, StepName } from './order.ts';
import type { QuitControl } from './quit.ts';
import type { Services } from './services.ts';
import type { TrayControl } from './trayControl.ts';
import type { WindowControl } from './windows/windowControl.ts';

/** What a module under `features/` may export: all that the program needs to know of a feature. */
export interface Feature {
  atLoad?: LoadSteps;
  steps?: Steps;
  channels?: Channels;
  releases?: Releases;
}

export type LoadSteps = Partial<Record<LoadStepName, (state: MainState) => void>>;
/** Each is awaited. One that throws ends the start, and the program goes on with what was built until then. */
export type Steps = Partial<Record<StepName, (context: StartupContext) => unknown>>;
/** Registered while the process loads, before any service exists. Each answers the channels that it took. */
export type Channels = readonly ((registry: ChannelRegistry, ipcDeps: IpcDeps) => RequestChannel[])[];
/** A quit may come at any moment of the start, so any slot may be empty. A promise says when the writing ended. */
export type Releases = Partial<Record<ReleaseName, (state: MainState) => unknown>>;

/** What a start-up step works with. */
export interface StartupContext {
  state: MainState;
  /** The services of earlier steps. Reading one that isn't there throws, where its slot would be silently empty. */
  built: Readonly<Services>;
  windows: WindowControl;
  quit: QuitControl;
  notifications: Notifications;
  tray: TrayControl;
  notifyAppOpened(source: string): void;
  /** For browser extensions; the ones that they look on by default. */
  extensionPorts?: readonly number[];
  activateBlockStore(): Promise<void>;
  onBreakEnded(durationMinutes?: number | null): Promise<void>;
}
