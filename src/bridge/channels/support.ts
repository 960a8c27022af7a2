import type { Outcome } from '@workmosaic/shared';

/** Today's time in a browser that has no extension, and whose pages therefore went unrecorded. */
export interface BrowserGap {
  browser: string;
  gapSec: number;
}

/** Time in applications whose content only text recognition could read. */
export interface BlindSpotFigures {
  avgMinutesPerDay: number;
  weeklyHours: number;
  topApps: string[];
  minMinutesPerDay: number;
}

/** The figures by which the pages decide which setup nudges to show, and which only the background process knows. */
export interface SetupSignals {
  /** The largest first. */
  browserGaps: BrowserGap[];
  browserGapToastMinSec: number;
  /** Days with a timeline, counted no further than `workContextMinDataDays`. */
  timelineDataDays: number;
  workContextMinDataDays: number;
  onboardingCompletedAt: number | null;
  ocrBlindSpot: BlindSpotFigures | null;
}

/** What the nudges remember on this device, as the setting `setup_nudge_state`. Days are YYYY-MM-DD. */
export type SetupNudgeState = {
  browser_gap_today?: { day: string; sec: Record<string, number> };
  os_notif_last_fired_day?: string;
  os_notif_by_browser?: Record<string, { fires: number; last_day: string }>;
  /** By the row's key; a browser's is "browser:" and its name. */
  hidden_rows?: Record<string, boolean>;
  /** The day of the last toast about each browser. */
  browser_gap_last_toast?: Record<string, string>;
  setup_card_collapsed?: boolean;
  /** Epoch milliseconds. */
  daily_email_reminder_shown_at?: number;
};

/** Something that a member of a team is asked to fix. */
export type SetupItem = { kind: 'accessibility' } | ({ kind: 'browser' } & BrowserGap);

export interface AccountConversion {
  deviceId: string;
  userId: string;
  email: string;
  eventTimeIso: string;
}

/** Requests about setup nudges, and the report of a new account. */
export interface SupportChannels {
  'ads:uploadAccountConversion': (
    conversion: AccountConversion,
  ) =>
    | { success: boolean; data?: { skipped?: boolean; reason?: string } }
    | { success: false; error: string };
  'setup:getItems': () => { items: SetupItem[] };
  'setup:dismiss': () => { success: true };
  'setup:actionTaken': () => { success: true };
  'setup:openExtensions': () => { success: true };
  'setupNudges:getState': () => SetupSignals;
  /** Each member of the patch replaces the stored one; the others stay. */
  'setupNudges:patchState': (patch: SetupNudgeState) => Outcome;
}
