import { STATS_RESET_DEFAULTS } from '@workmosaic/shared';
import { registerHandlers } from '../bridge/handlers.ts';
import { checkAndRollover } from '../commands/index.ts';
import type { ChannelRegistry } from '../platform/platform.ts';
import type { DesktopSettingsManager } from '../settings/index.ts';
import type { Slots } from '../utils/slots.ts';

/** How long the program's end waits for the account's row. */
const LAST_WRITE_LIMIT_MS = 2000;

interface Deps {
  services: Slots<{ settingsManager: DesktopSettingsManager }>;
  quitCompletely(): Promise<void>;
  onBreakEnded(): Promise<void>;
}

/** The daily allowance of unblocks, and the streak of days within it. */
export function registerBlocksHandlers(registry: ChannelRegistry, deps: Deps) {
  return registerHandlers(registry, {
    'blocks:getStatus': async () => {
      // The regular check may be minutes away, and a new day's unblocks are due at midnight.
      await checkAndRollover(deps.services.settingsManager);
      return deps.services.settingsManager?.getBlocksStatus() ?? STATS_RESET_DEFAULTS;
    },
    'blocks:useBlock': async () => {
      const manager = deps.services.settingsManager;
      if (!manager) return { ...STATS_RESET_DEFAULTS, success: false, blocks_left: 0 };
      const router = manager.getCommandRouter();
      const leftBefore = router.unblocksLeft();
      await router.dispatch({ type: 'USE_UNBLOCK' }, { originIsRenderer: true });
      const status = manager.getBlocksStatus();
      return { ...status, success: status.blocks_left < leftBefore };
    },
    'app:quitAndVoidStreak': async () => {
      const manager = deps.services.settingsManager;
      manager?.account.sender.noteStreakVoided();
      // The router tells the extensions, but waits for nothing.
      await manager?._dispatchSettingsUpdate({ streak: 0 });
      await manager?.changeBeforeEnd({ streak: 0 }, LAST_WRITE_LIMIT_MS);
      await deps.quitCompletely();
    },
  });
}

export function registerBreakHandlers(registry: ChannelRegistry, deps: Deps) {
  return registerHandlers(registry, {
    'break:getStatus': () => {
      const manager = deps.services.settingsManager;
      if (!manager) return { isOnBreak: false };
      return {
        isOnBreak: manager.isOnBreak(),
        current_break: manager.getCurrentBreak(),
        remainingTime: manager.getRemainingBreakTime(),
      };
    },
    'break:end': async () => {
      const manager = deps.services.settingsManager;
      if (!manager) return false;
      manager.breakEnd.clear();
      await manager.endBreak();
      await deps.onBreakEnded();
      return true;
    },
  });
}
