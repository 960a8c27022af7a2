import { STATS_RESET_DEFAULTS } from '@workmosaic/shared';
import { useMemo } from 'react';
import type { SettingsCopy } from './useSettingsCopy.ts';

/** The counters of blocking as the settings hold them. */
export function useAnalytics({ settings }: SettingsCopy) {
  const { today_blocked_count, weekly_blocked_count, lifetime_blocked_count, streak } = settings;
  const blocks_left = settings.blocks_left ?? STATS_RESET_DEFAULTS.blocks_left;
  return useMemo(
    () => ({
      metrics: { today_blocked_count, weekly_blocked_count, lifetime_blocked_count, streak, blocks_left },
    }),
    [today_blocked_count, weekly_blocked_count, lifetime_blocked_count, streak, blocks_left],
  );
}
