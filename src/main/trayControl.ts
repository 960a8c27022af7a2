import type { TrackingState } from '../bridge/channels/timeline.ts';
import { exportDiagnostics } from '../diagnostics/index.ts';
import type { Tray } from '../platform/platform.ts';
import type { IpcDeps } from './ipcDeps.ts';
import type { MainState } from './mainState.ts';
import type { QuitControl } from './quit.ts';
import { buildTrayMenu, createTray, type PausePreset, type TrayActions } from './tray.ts';
import type { WindowControl } from './windows/windowControl.ts';

export type TrayControl = ReturnType<typeof createTrayControl>;

/** The tray's menu and what its entries do; it works with no window and no service at all. */
export function createTrayControl(
  { platform, services, clock }: MainState,
  { windows, quit, ipcDeps }: { windows: WindowControl; quit: QuitControl; ipcDeps: IpcDeps },
) {
  let icon: Tray | null = null;
  /** Chosen while the program was still starting, which can take long when it waits for a file. */
  let earlyPause: { preset: PausePreset; chosenAtMs: number } | null = null;
  const choosePause = (preset: PausePreset | null) => {
    earlyPause = preset && { preset, chosenAtMs: clock.now() };
    showTrackingState({ stopped: preset !== null, paused_until: null });
  };
  const showTrackingState = (state: TrackingState) => {
    // Nobody knows before the account is loaded.
    const isSignedOut = services.authManager?.getCurrentUser() === null;
    icon?.setMenu(buildTrayMenu(state, actions, isSignedOut));
  };
  const actions: TrayActions = {
    open: () => void windows.ensureWindow('tray'),
    exportDiagnostics: async () => {
      const reply = await exportDiagnostics(ipcDeps);
      if ('error' in reply) console.error('[DESKTOP] tray diagnostics export failed:', reply.error);
    },
    pause: (preset) => void (services.trackingGate?.pause(preset) ?? choosePause(preset)),
    resume: () => void (services.trackingGate?.resumePause('user') ?? choosePause(null)),
    quit: async () => {
      const noted = services.telemetry?.captureBeforeQuit('quit_completely_clicked', { source: 'tray' });
      await noted?.catch(() => undefined);
      await quit.quitCompletely();
    },
  };
  return {
    create(): void {
      icon = createTray(platform, buildTrayMenu(null, actions));
    },
    showTrackingState,
    /** Call it as soon as there is something to pause. */
    takeUpPause(): void {
      if (earlyPause) services.trackingGate?.pause(earlyPause.preset, earlyPause.chosenAtMs);
      earlyPause = null;
    },
  };
}
