import { messageOf } from '@workmosaic/shared';
import { TrackingGateController } from '../../sensing/index.ts';
import { PipelineHub } from '../../taskInference/index.ts';
import { buildCollaborators } from './engineCollaborators.ts';
import type { StartupContext } from './steps.ts';

/** Ahead of the engine: a program that starts during the person's pause starts without recording. */
export function buildTrackingGate({ state, tray }: StartupContext): void {
  const { platform, services, clock } = state;
  const taskInference = new PipelineHub();
  services.taskInference = taskInference;
  services.trackingGate = new TrackingGateController({
    taskInference,
    userDataDir: platform.app.paths.userData,
    getMainWindow: () => state.mainWindow,
    onStateChanged: tray.showTrackingState,
    now: clock.now,
    timers: clock,
  });
  services.trackingGate.bootGated();
  services.trackingGate.pushState();
}

/** The program is of use without its engine: a failure here leaves everything else as it is. */
export async function startTaskInference({ state }: StartupContext): Promise<void> {
  const { platform, services, clock } = state;
  const { taskInference, settingsManager, authManager, nativeReaders } = services;
  if (!taskInference || !settingsManager || !authManager) return;
  try {
    await taskInference.init({
      authManager,
      settingsManager,
      commandRouter: settingsManager.commandRouter,
      powerMonitor: platform.power,
      taskEventStore: services.taskEventStore,
      userDataDir: platform.app.paths.userData,
      platform: platform.app.os,
      startGated: services.trackingGate?.getState().stopped,
      permissions: services.permissionManager,
      audioPresence: nativeReaders?.audioPresence,
      getCurrentWindowTitle: services.readWindowTitle,
      buildCollaborators: (tools) => buildCollaborators(state, tools),
      clock,
    });
    settingsManager.setTaskAssemblerResetFn(() => taskInference.reset());
  } catch (error) {
    console.error('Failed to init task-inference:', messageOf(error));
  }
}
