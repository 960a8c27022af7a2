/** A daily focus window: minutes after local midnight and short weekday names ("Sun" to "Sat"). */
export interface Schedule {
  startTime: number;
  endTime: number;
  days: string[];
}

/** A break from blocking; both instants in epoch milliseconds, `duration` in minutes. */
export interface Break {
  start_time: number;
  end_time: number;
  duration: number;
}

/** One application that blocking never scans. */
export interface NoScanRow {
  /** Lower-case match key. */
  app: string;
  label: string;
  /** True on built-in rows, false on rows that the person added. */
  isDefault: boolean;
  nonRemovable?: boolean;
  type?: 'app' | 'website';
}

export type AiClassificationLevel = 'off' | 'app_name' | 'app_name_title';

/** The options and counters of an account, common to all its clients. */
export type CommonSettings = {
  theme: 'light' | 'dark' | 'system';
  /** Master switch of blocking. */
  enabled: boolean;
  /** "strict" covers the screen, "friendly" sends a notification first. */
  blocker_mode: 'strict' | 'friendly';
  lockdown_enabled: boolean;
  schedule: Schedule | null;
  schedule_enabled: boolean;
  /** The person's own descriptions of what distracts them. */
  subjective_block_list: string[];
  /** Application names (lower case) and website patterns that are blocked without classification. */
  static_block_list: string[];
  website_allowlist: string[];
  /** The synced copy of the person's own rows in `no_scan_list`. */
  user_allowed_apps: string[];
  unlock_phrases: string[];
  today_blocked_count: number;
  /** Steers nothing: a counter of earlier versions that no longer counts. */
  weekly_blocked_count: number;
  /** The blocks that earlier versions counted. Later ones are in the history of blocks. */
  lifetime_blocked_count: number;
  /** A projection over this device's unblock ledger, never stored truth. */
  blocks_left: number;
  /** Consecutive local days spent within the unblock allowance. */
  streak: number;
  /** Steers nothing: an instant of earlier versions, shown to developers. Epoch milliseconds. */
  last_streak_date: number;
  /** Steers nothing, like the one above. */
  last_weekly_reset: number;
  current_break: Break | null;
  blocker_image_mode: 'basic' | 'memes';
  /** Steers nothing here: only kept with the account. */
  launch_on_startup: boolean;
  /** Steers nothing here: only kept with the account. */
  run_in_background: boolean;
  /** IANA zone in which the person's days are keyed. */
  timezone: string;
  /** Local-day key of the last day rollover. */
  last_active_day: string | null;
  /** Unblocks allowed per local day. */
  daily_quota: number;
  onboarding_completed: boolean;
  daily_email_enabled: boolean;
  /** "HH:MM"; read it through `dailyEmailTime`. */
  daily_email_time: string;
  organization_name: string;
  notifications_permission_confirmed?: boolean;
};

/** The whole settings object of a device: the account's options beside the device's own bookkeeping. */
export type Settings = CommonSettings & {
  no_scan_list: NoScanRow[];
  no_scan_defaults_version: number;
  onboarding_data: Record<string, unknown> | null;
  experimental_ai_enabled: boolean;
  ai_classification_level?: AiClassificationLevel;
  ai_cache_duration_minutes: number;
  extension_enforcement_enabled: boolean;
  extension_enforcement_cooldown_minutes: number;
  /** Steers nothing. */
  enforcement_unlock_phrase: string;
  read_coding_agent_history: boolean;
  read_app_text_content: boolean;
  read_screen_text: boolean;
  read_git_history: boolean;
  tracking_excluded_sites: string[];
  tracking_excluded_apps: string[];
  enforce_blocking_when_closed: boolean;
  /** The account whose data the object holds. */
  last_user_id: string | null;
  /**
   * True from an account switch until the new account's settings have arrived. Until then the account's keys hold
   * defaults that belong to nobody.
   */
  account_switch_pending?: boolean;
  /**
   * The id of the person who gave up their streak on this device, until their account's row on the backend says so
   * too.
   */
  streak_voided_by?: string;
  /**
   * The local days that this device has spent, by their dates: whether the person kept within their allowance, or null
   * once the streak counts the day.
   */
  spent_days: Readonly<Record<string, boolean | null>> | null;
  whats_new_seen_version: string | null;
  product_tour_state: 'pending' | 'seen' | null;
  setup_nudge_state: Record<string, unknown> | null;
  /** Epoch milliseconds. */
  onboarding_completed_at: number | null;
  last_seen_version?: string;
  __settings_migrated_v1?: boolean;
};
