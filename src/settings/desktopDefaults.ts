import { COMMON_DEFAULTS, type Settings } from '@workmosaic/shared';
import { DEFAULT_NO_SCAN_LIST } from './noScanList.ts';

/** The settings of a fresh install. Take copies through `freshDefaults`: this table never changes. */
export const DESKTOP_DEFAULTS: Readonly<Settings> = {
  ...COMMON_DEFAULTS,
  no_scan_list: [...DEFAULT_NO_SCAN_LIST],
  no_scan_defaults_version: 0,
  website_allowlist: [],
  onboarding_completed: false,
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
  whats_new_seen_version: null,
  product_tour_state: null,
  setup_nudge_state: null,
  onboarding_completed_at: null,
};

export function freshDefaults(): Settings {
  return structuredClone(DESKTOP_DEFAULTS) as Settings;
}

/**
 * Keys that only the command router may write: the backend's row carries them, and every pull would undo a
 * change that went to the disk alone.
 */
export const ROUTER_ONLY_FIELDS: readonly (keyof Settings)[] = [
  'schedule',
  'schedule_enabled',
  'website_allowlist',
  'user_allowed_apps',
  'static_block_list',
  'subjective_block_list',
];

/** Keys that may ride a settings update but describe this machine: they never reach the backend. */
export const NON_SYNCABLE_UPDATE_FIELDS: readonly (keyof Settings)[] = [
  'blocks_left',
  'read_coding_agent_history',
  'read_app_text_content',
  'read_screen_text',
  'read_git_history',
  'tracking_excluded_sites',
  'tracking_excluded_apps',
  'enforce_blocking_when_closed',
  'whats_new_seen_version',
  'product_tour_state',
  'setup_nudge_state',
  'onboarding_completed_at',
  'no_scan_defaults_version',
];

/** Keys that belong to the person but stay on the device; an account switch resets them too. */
export const LOCAL_PER_USER_FIELDS: readonly (keyof Settings)[] = ['onboarding_data'];
