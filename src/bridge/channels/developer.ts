type Failure = { success: false; error: string };
type Reply<Fields = unknown> = ({ success: true } & Fields) | Failure;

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
  'dev:clearAllStats': () => Reply;
  'dev:getBlocks': () => Reply<{ blocksLeft: number; dailyQuota: number }>;
  /** Answers the values that it applied. */
  'dev:setBlocks': (
    blocksLeft?: TypedNumber,
    dailyQuota?: TypedNumber,
  ) => Reply<{ blocks_left?: number; daily_quota?: number }>;
  'dev:forceRollover': () => Reply<AllowanceState & { daily_quota: number }>;
  'dev:sendDailyEmailNow': () => Reply;
  'dev:resetWhatsNew': () => Reply;
  'dev:resetProductTour': () => Reply;
  'dev:resetSetupNudges': () => Reply;
  'dev:seedBrowserGap': (browser?: string | null, gapSec?: TypedNumber) => Reply;
  /** Without a browser the sample asks for the Accessibility permission. */
  'dev:showSetupWindow': (browser?: string | null) => Reply;
  'debug:simulateBlocksReset': () => Reply<{
    prev: AllowanceState & { last_streak_date: number; last_active_day: string | null };
    after: AllowanceState & { last_active_day: string | null };
    rolled: boolean;
    reason?: string;
  }>;
  'debug:setLastBlocksReset': (hoursAgo: number) => Reply<{ last_streak_date: number }>;
  'debug:blocksStatus': () =>
    | (AllowanceState & {
        last_streak_date: number;
        hours_since_reset: number | null;
        today_blocked_count: number;
      })
    | Failure;
  /** `files` names the archive's entries. */
  'deltas:export': () => Reply<{ path: string; files: string[] }> | { success: false; canceled: true };
}
