import { desktopApi } from '../desktopApi.ts';

/**
 * What the set-up hints remember on this device, beside what the background process keeps there itself. Send only
 * what changes: it is merged into the stored value, of which the page's copy may lag behind.
 */
export interface SetupNudgePatch {
  /** The day of the last toast about each browser. */
  browser_gap_last_toast?: Record<string, string>;
  /** Epoch milliseconds. */
  daily_email_reminder_shown_at?: number;
  [key: string]: unknown;
}

/** Never fails: a hint that comes back does no harm. */
async function patchSetupNudgeState(patch: SetupNudgePatch): Promise<void> {
  try {
    await desktopApi()?.setupNudges?.patchState(patch);
  } catch {
    // The hint may show again.
  }
}

export const useSetupNudgePatch = (): typeof patchSetupNudgeState => patchSetupNudgeState;
