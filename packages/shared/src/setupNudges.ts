/** After this much time of a day in a browser without the extension, the person is told. */
export const BROWSER_GAP_TOAST_MIN_SEC = 600;

/** The work context is asked for once the person has seen what the timeline is good for. */
export const WORK_CONTEXT_MIN_DATA_DAYS = 3;

export function gapMinutes(gapSec: number): number {
  return Math.max(1, Math.round(gapSec / 60));
}

/** The words of both the system's notification and the page's toast. */
export function browserGapTexts(browser: string, gapSec: number): { title: string; body: string } {
  return {
    title: `Workmosaic can't see your ${browser} browsing`,
    body: `${gapMinutes(gapSec)} minutes today weren't recorded. Install the extension to capture web activity.`,
  };
}
