import { STATS_RESET_DEFAULTS } from '@workmosaic/shared';
import { useCallback, useEffect, useMemo, useState } from 'react';
import { desktopApi } from '../desktopApi.ts';
import { useSettingsPush } from './settingsPush.ts';

/** The counters of blocking as the settings hold them. */
export function useAnalytics() {
  const [metrics, setMetrics] = useState(STATS_RESET_DEFAULTS);

  const load = useCallback(async () => {
    try {
      const settings = await desktopApi()?.getSettings();
      if (!settings) return;
      setMetrics({
        today_blocked_count: settings.today_blocked_count || 0,
        weekly_blocked_count: settings.weekly_blocked_count || 0,
        lifetime_blocked_count: settings.lifetime_blocked_count || 0,
        streak: settings.streak || 0,
        blocks_left: settings.blocks_left ?? STATS_RESET_DEFAULTS.blocks_left,
      });
    } catch (error) {
      console.error('[useAnalytics] Failed to load the counters:', error);
    }
  }, []);

  useEffect(() => void load(), [load]);
  useSettingsPush(() => false, load);

  return useMemo(() => ({ metrics }), [metrics]);
}
