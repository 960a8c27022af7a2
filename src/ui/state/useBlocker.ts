import type { Settings } from '@workmosaic/shared';
import { useCallback, useEffect, useMemo, useState } from 'react';
import { desktopApi } from '../desktopApi.ts';
import { requireBridge, useSettingsPush } from './settingsPush.ts';

type BlockerMode = Settings['blocker_mode'];

export function useBlocker() {
  const [blockerMode, setMode] = useState<BlockerMode>('strict');
  const [isEnabled, setEnabled] = useState(true);

  const load = useCallback(async () => {
    try {
      const settings = await desktopApi()?.getSettings();
      if (!settings) return;
      setMode(settings.blocker_mode || 'strict');
      setEnabled(settings.enabled ?? true);
    } catch (error) {
      console.error('[useBlocker] Failed to load the blocker settings:', error);
    }
  }, []);

  useEffect(() => void load(), [load]);

  useSettingsPush((changes) => {
    if (changes.blocker_mode) setMode(changes.blocker_mode);
    if (changes.enabled !== undefined) setEnabled(changes.enabled);
    return changes.blocker_mode !== undefined || changes.enabled !== undefined;
  }, load);

  const setBlockerMode = useCallback(async (mode: BlockerMode) => {
    const api = requireBridge();
    try {
      // Asked anew each time: the person may have allowed notifications a moment ago.
      if (mode === 'friendly' && !(await api.checkNotificationSupport())) {
        throw new Error(
          'Notification mode requires notification support, which is not available on this device',
        );
      }
      setMode(mode);
      await api.updateSettings({ blocker_mode: mode });
    } catch (error) {
      console.error('[useBlocker] Failed to set the blocker mode:', error);
      const stored = await api.getSettings().catch(() => null);
      setMode(stored?.blocker_mode || 'strict');
      throw error;
    }
  }, []);

  return useMemo(
    () => ({ blockerMode, isEnabled, setBlockerMode }),
    [blockerMode, isEnabled, setBlockerMode],
  );
}
