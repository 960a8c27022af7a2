import type { Settings } from '@workmosaic/shared';
import { useCallback, useMemo } from 'react';
import { requireBridge, type SettingsCopy } from './useSettingsCopy.ts';

type BlockerMode = Settings['blocker_mode'];

export function useBlocker({ settings, take, reload }: SettingsCopy) {
  const { blocker_mode: blockerMode, enabled: isEnabled } = settings;

  const setBlockerMode = useCallback(
    async (mode: BlockerMode) => {
      const api = requireBridge();
      try {
        // Asked anew each time: the person may have allowed notifications a moment ago.
        if (mode === 'friendly' && !(await api.checkNotificationSupport())) {
          throw new Error(
            'Notification mode requires notification support, which is not available on this device',
          );
        }
        take({ blocker_mode: mode });
        await api.updateSettings({ blocker_mode: mode });
      } catch (error) {
        console.error('[useBlocker] Failed to set the blocker mode:', error);
        await reload();
        throw error;
      }
    },
    [take, reload],
  );

  return useMemo(
    () => ({ blockerMode, isEnabled, setBlockerMode }),
    [blockerMode, isEnabled, setBlockerMode],
  );
}
