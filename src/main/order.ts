/**
 * When each service starts and stops. Only names stand here; what a name does is in its feature's module under
 * `features/`. A step or release that has no place here doesn't compile, and neither does a place without one.
 */

/** While the process loads. These need nothing but the computer, so pages find them whatever fails later. */
export const AT_LOAD = ['login agent at hand', 'device id at hand', 'analytics at hand'] as const;

/** What must work even when building the services fails. */
export const BEFORE_SERVICES = [
  'no application menu',
  // Ahead of everything that would record the temporary place the program was opened from.
  'offer to move to the Applications folder',
  'tray',
  'MCP host',
] as const;

/** Each may rely on those before it. What comes later is read from its slot at the moment of use, never captured. */
export const SERVICES = [
  // First, so that every later service can log.
  'error log and catch-alls',
  'client configuration',
  'sensors',
  'device id',
  'install-success page',
  'focus-time tracker',
  'settings manager',
  'settings stamps',
  'login agent',
  'analytics manager',
  'account',
  'turns of the accounts',
  'classifier',
  'local stores',
  'store health',
  'statistics cache',
  'updater',
  'local extension server',
  'setup nudges',
  'setup prompt',
  'native readers of the classifier',
  // Before the engine, so that a relaunch during a pause starts it stopped.
  'tracking pause',
  'task-inference engine',
  'outcome capture',
  'analytics heartbeat',
  'first-session telemetry',
  'daily e-mail loop',
  'work items',
  // After the tickets: blocks that are shared without their tickets would lose them in the team's view.
  'team loops',
  'realtime subscriber',
  'signed-in account',
] as const;

/** Once every service exists. */
export const AFTER_SERVICES = [
  'focus times to the window',
  'account listener',
  'start of the local extension server',
  'running break',
  'first account event',
  // Without it the first rollover check would use UTC days.
  'time zone',
  'day rollover',
  'hourly checkpoint of the stores',
  'power events',
  'blocking response',
  'focus sensor',
  'window of this launch',
  'waiting foreground request',
  'update checks',
  'developer probe',
] as const;

/** Started in this order without waiting in between, so that one that hangs on the network holds up no other. */
export const SERVICE_RELEASES = [
  'sessionManager',
  'updater',
  'mcpHost',
  'dailyEmailLoop',
  'outcomeCapture',
  'teamLoops',
  'setupNudges',
  'setupWindow',
  'telemetry',
  'workItems',
  'dayRolloverScheduler',
  'walCheckpointTimer',
  // Before the engine: a pause that ended in between would build it anew.
  'trackingGate',
  'focusChangeListener',
  'classifier',
  'analyticsManager',
  'localServer',
  'realtimeSubscriber',
  'accountTurns',
  'taskInference',
  'correctionsInWaiting',
] as const;

/** Once the releases above have ended, and with them everything that writes. */
export const STORE_RELEASES = ['settingsManager', 'taskEventStore', 'blockStore'] as const;

export type LoadStepName = (typeof AT_LOAD)[number];
export type StepName = (typeof BEFORE_SERVICES | typeof SERVICES | typeof AFTER_SERVICES)[number];
export type ReleaseName = (typeof SERVICE_RELEASES | typeof STORE_RELEASES)[number];
