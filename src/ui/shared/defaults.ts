import { COMMON_DEFAULTS, type Settings } from '@workmosaic/shared';

/** What the pages assume until the stored settings have arrived; what is stored has defaults of its own. */
export const DESKTOP_DEFAULTS: Readonly<Settings> = {
  ...COMMON_DEFAULTS,
  no_scan_list: [],
  no_scan_defaults_version: 0,
  website_allowlist: [],
  tracking_excluded_sites: [],
  tracking_excluded_apps: [],
  onboarding_completed: false,
  onboarding_data: null,
  setup_nudge_state: null,
  onboarding_completed_at: null,
  experimental_ai_enabled: false,
  ai_cache_duration_minutes: 10,
  extension_enforcement_enabled: false,
  extension_enforcement_cooldown_minutes: 5,
  enforcement_unlock_phrase: '',
  read_coding_agent_history: true,
  read_git_history: false,
  read_app_text_content: false,
  read_screen_text: false,
  enforce_blocking_when_closed: false,
  last_user_id: null,
  whats_new_seen_version: null,
  product_tour_state: null,
};

/** The counters of blocks before any were read. */
export const STATS_RESET_DEFAULTS = {
  today_blocked_count: 0,
  weekly_blocked_count: 0,
  lifetime_blocked_count: 0,
  streak: 0,
  blocks_left: 5,
};
