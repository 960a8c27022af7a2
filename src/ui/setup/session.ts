import { ONE_DAY_MS } from '@workmosaic/shared';
import { WORK_CONTEXT_MAX_CHARS } from '../settings/index.ts';

export { todayDateKey } from '../time/index.ts';

/** Whether the person sent the Accessibility toast away; it comes back with the next load of the page. */
export let axToastDismissed = false;

export function dismissAxToast(): void {
  axToastDismissed = true;
}

/**
 * The set-up toasts that the person has answered since the page loaded: "browser:" with a browser's name, or
 * "daily_email".
 */
export const SETUP_TOASTS_DISMISSED = new Set<string>();

/** How long after the first steps the daily e-mail may first be mentioned again. */
export const EMAIL_REMINDER_MIN_AGE_MS = ONE_DAY_MS;

export const WORK_CONTEXT_MODAL_MAX = WORK_CONTEXT_MAX_CHARS;
