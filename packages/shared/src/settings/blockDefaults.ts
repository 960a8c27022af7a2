/**
 * In a file apart from the other defaults, because the blocker's page needs only these: the others ask for the host's
 * time zone, which would delay its first paint.
 */
export const DEFAULT_DAILY_QUOTA = 5;

/** The counters of blocks before any were read. */
export const STATS_RESET_DEFAULTS = {
  today_blocked_count: 0,
  weekly_blocked_count: 0,
  lifetime_blocked_count: 0,
  streak: 0,
  blocks_left: DEFAULT_DAILY_QUOTA,
};
