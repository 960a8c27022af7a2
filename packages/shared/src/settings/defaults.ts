import { hostTimezone } from '../time/index.ts';
import { DEFAULT_DAILY_QUOTA } from './blockDefaults.ts';
import type { CommonSettings, Settings } from './settings.ts';

/** Copy it (`structuredClone`) before storing any of it: the lists are shared otherwise. */
export const COMMON_DEFAULTS: Readonly<CommonSettings> = {
  theme: 'dark',
  enabled: true,
  blocker_mode: 'strict',
  lockdown_enabled: false,
  schedule: null,
  schedule_enabled: true,
  subjective_block_list: [],
  static_block_list: [],
  website_allowlist: [],
  user_allowed_apps: [],
  unlock_phrases: [],
  today_blocked_count: 0,
  weekly_blocked_count: 0,
  lifetime_blocked_count: 0,
  blocks_left: DEFAULT_DAILY_QUOTA,
  streak: 0,
  last_streak_date: 0,
  last_weekly_reset: 0,
  current_break: null,
  blocker_image_mode: 'basic',
  launch_on_startup: true,
  run_in_background: true,
  timezone: hostTimezone(),
  last_active_day: null,
  daily_quota: DEFAULT_DAILY_QUOTA,
  onboarding_completed: false,
  daily_email_enabled: true,
  daily_email_time: '08:00',
  organization_name: '',
};

/**
 * Every setting of a device with its default, and what the pages assume until the stored ones have arrived. The
 * built-in rows of `no_scan_list` are the settings manager's, which lays them into its own copy.
 */
export const DESKTOP_DEFAULTS: Readonly<Settings> = {
  ...COMMON_DEFAULTS,
  no_scan_list: [],
  no_scan_defaults_version: 0,
  onboarding_data: null,
  experimental_ai_enabled: false,
  ai_cache_duration_minutes: 10,
  extension_enforcement_enabled: false,
  extension_enforcement_cooldown_minutes: 5,
  enforcement_unlock_phrase: '',
  read_coding_agent_history: true,
  read_app_text_content: false,
  read_screen_text: false,
  read_git_history: false,
  tracking_excluded_sites: [],
  tracking_excluded_apps: [],
  enforce_blocking_when_closed: false,
  last_user_id: null,
  spent_days: null,
  whats_new_seen_version: null,
  product_tour_state: null,
  setup_nudge_state: null,
  onboarding_completed_at: null,
};

/**
 * The keys that the account's row on the backend carries and that an account switch resets. `blocks_left` stays
 * out: each device derives it from its own ledger of unblocks.
 */
export const SYNCABLE_FIELDS: readonly (keyof CommonSettings)[] = (
  Object.keys(COMMON_DEFAULTS) as (keyof CommonSettings)[]
).filter((key) => key !== 'blocks_left');

/** Keys of old settings files and the names they have now. */
export const LEGACY_KEY_MAP: Readonly<Record<string, keyof CommonSettings>> = {
  currentBreak: 'current_break',
};
