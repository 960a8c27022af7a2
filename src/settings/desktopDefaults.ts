import { DESKTOP_DEFAULTS, type Settings } from '@workmosaic/shared';
import { copyOfDefaultRows } from './noScanList.ts';

/** The settings of a fresh install, sharing nothing with any table. */
export function freshDefaults(): Settings {
  return { ...structuredClone(DESKTOP_DEFAULTS), no_scan_list: copyOfDefaultRows() };
}

/** Keys that a settings update may contain, but that describe this machine: they are never sent to the backend. */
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
export const LOCAL_PER_USER_FIELDS: readonly (keyof Settings)[] = [
  'onboarding_data',
  'spent_days',
  'current_break',
];
