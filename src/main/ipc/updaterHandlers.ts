import { messageOf } from '@workmosaic/shared';
import { registerHandlers } from '../../bridge/handlers.ts';
import type { ChannelRegistry } from '../../platform/platform.ts';
import type { IpcDeps } from '../ipcDeps.ts';

export function registerUpdaterHandlers(
  registry: ChannelRegistry,
  { platform, services }: Pick<IpcDeps, 'platform' | 'services'>,
) {
  return registerHandlers(registry, {
    'updater:checkForUpdates': async () => {
      const { updater } = services;
      if (!updater) {
        console.error('[IPC] Updater not initialized');
        return { success: false, error: 'Updater not available' };
      }
      try {
        return { success: true, result: await updater.checkForUpdates() };
      } catch (error) {
        return { success: false, error: messageOf(error) };
      }
    },
    'updater:getCurrentVersion': () => platform.app.version,
  });
}
