import type { Outcome } from '@workmosaic/shared';

/** A number, or what was typed into a field for one. */
export type TypedNumber = number | string | null;

export interface AllowanceState {
  blocks_left: number;
  streak: number;
}

/** Requests of developers. A packaged build has only `dev:isAvailable` and `deltas:export`. */
export interface DeveloperChannels {
  'dev:isAvailable': () => boolean;
  /** Erases the signed-in person's statistics, here and at the backend. */
  'dev:clearAllStats': () => Outcome;
  'dev:getBlocks': () => Outcome<{ blocksLeft: number; dailyQuota: number }>;
  /** Answers the values that it applied. */
  'dev:setBlocks': (
    blocksLeft?: TypedNumber,
    dailyQuota?: TypedNumber,
  ) => Outcome<{ blocks_left?: number; daily_quota?: number }>;
  'dev:forceRollover': () => Outcome<AllowanceState & { daily_quota: number }>;
  'dev:sendDailyEmailNow': () => Outcome;
  'dev:resetWhatsNew': () => Outcome;
  'dev:resetProductTour': () => Outcome;
  'dev:resetSetupNudges': () => Outcome;
  'dev:seedBrowserGap': (browser?: string | null, gapSec?: TypedNumber) => Outcome;
  /** Without a browser the sample asks for the Accessibility permission. */
  'dev:showSetupWindow': (browser?: string | null) => Outcome;
  'debug:simulateBlocksReset': () => Outcome<{
    prev: AllowanceState & { last_streak_date: number; last_active_day: string | null };
    after: AllowanceState & { last_active_day: string | null };
    rolled: boolean;
    reason?: string;
  }>;
  'debug:setLastBlocksReset': (hoursAgo: number) => Outcome<{ last_streak_date: number }>;
  'debug:blocksStatus': () =>
    | (AllowanceState & {
        last_streak_date: number;
        hours_since_reset: number | null;
        today_blocked_count: number;
      })
    | { success: false; error: string };
  /** `files` names the archive's entries. */
  'deltas:export': () => Outcome<{ path: string; files: string[] }> | { success: false; canceled: true };
}
