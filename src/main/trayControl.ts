import type { TrackingState } from '../bridge/channels/timeline.ts';
import { exportDiagnostics } from '../diagnostics/index.ts';
import type { Tray } from '../platform/platform.ts';
import type { IpcDeps } from './ipcDeps.ts';
import type { MainState } from './mainState.ts';
import type { QuitControl } from './quit.ts';
import { buildTrayMenu, createTray, type TrayActions } from './tray.ts';
import type { WindowControl } from './windows/windowControl.ts';

export type TrayControl = ReturnType<typeof createTrayControl>;

/** The tray's menu and what its entries do; it works with no window and no service at all. */
export function createTrayControl(
  { platform, services }: MainState,
  { windows, quit, ipcDeps }: { windows: WindowControl; quit: QuitControl; ipcDeps: IpcDeps },
) {
  let icon: Tray | null = null;
  const actions: TrayActions = {
    open: () => void windows.ensureWindow('tray'),
    exportDiagnostics: async () => {
      const reply = await exportDiagnostics(ipcDeps);
      if ('error' in reply) console.error('[DESKTOP] tray diagnostics export failed:', reply.error);
    },
    pause: (preset) => void services.trackingGate?.pause(preset),
    resume: () => void services.trackingGate?.resumePause('user'),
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
    showTrackingState(state: TrackingState): void {
      icon?.setMenu(buildTrayMenu(state, actions));
    },
  };
}
