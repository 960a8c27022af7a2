import { BROWSER_GAP_TOAST_MIN_SEC, browserNamesMatch, ONE_MINUTE_MS } from '@workmosaic/shared';
import type { BrowserGap, SetupItem } from '../bridge/channels/support.ts';
import type { Stop } from '../platform/platform.ts';
import type { Clock } from '../utils/timers.ts';
import { ignoreFailure } from './setupNudges.ts';

export const SETUP_SNOOZE_MS = 30 * ONE_MINUTE_MS;
/** How long the prompt leaves the person alone with the extension store's page or the system's settings. */
export const SETUP_ACTION_SNOOZE_MS = 5 * ONE_MINUTE_MS;
export const SETUP_POLL_MS = 15_000;

export interface SetupWindowNeeds {
  /** Whether the person who is signed in now is one. */
  isMember(): boolean;
  isOnboardingComplete(): boolean;
  isMac: boolean;
  hasAccessibility(forceFresh: boolean): boolean;
  getGaps(): BrowserGap[];
  getConnected(): string[];
  /** Brings the main window forward with the prompt; false when that failed. */
  show(items: SetupItem[]): boolean;
  /** An empty list takes the prompt down. */
  update(items: SetupItem[]): void;
  isWindowVisible(): boolean;
  clock: Clock;
}

export type SetupWindowController = ReturnType<typeof createSetupWindowController>;

/** Prompts members of a team in the main window until their work is recorded, because the team relies on timelines. */
export function createSetupWindowController(needs: SetupWindowNeeds) {
  const { clock } = needs;
  /** Null while the prompt is down. */
  let shownAt: number | null = null;
  let snoozedUntil = 0;
  let stopPolling: Stop | null = null;

  const lacksAccessibility = (forceFresh: boolean) => needs.isMac && !needs.hasAccessibility(forceFresh);
  const mayOpen = () => shownAt === null && clock.now() >= snoozedUntil && needs.isOnboardingComplete();

  function items(forceFresh = false): SetupItem[] {
    // Somebody else may have signed in since the prompt came up.
    if (!needs.isMember()) return [];
    const connected = needs.getConnected();
    const browsers = needs
      .getGaps()
      .filter(({ gapSec }) => gapSec >= BROWSER_GAP_TOAST_MIN_SEC)
      .filter(({ browser }) => !connected.some((name) => browserNamesMatch(name, browser)))
      .map((gap): SetupItem => ({ kind: 'browser', ...gap }));
    return lacksAccessibility(forceFresh) ? [{ kind: 'accessibility' }, ...browsers] : browsers;
  }

  function open(): void {
    const toFix = items();
    if (toFix.length > 0 && needs.show(toFix)) shownAt = clock.now();
  }

  function takeDown(): void {
    if (shownAt === null) return;
    shownAt = null;
    ignoreFailure(() => needs.update([]));
  }

  function snooze(durationMs: number): void {
    snoozedUntil = clock.now() + durationMs;
    takeDown();
  }

  function refresh(forceFresh = false): void {
    if (shownAt === null) return;
    const toFix = items(forceFresh);
    if (toFix.length > 0) needs.update(toFix);
    else takeDown();
  }

  function tick(): void {
    if (shownAt === null) {
      // A browser's gap opens the prompt only in `onGap`, while that browser is in front.
      if (mayOpen() && lacksAccessibility(false)) open();
    } else if (clock.now() - shownAt >= SETUP_POLL_MS && !needs.isWindowVisible()) {
      // Hiding the window means "Not now"; one that has only just been shown may still be painting.
      snooze(SETUP_SNOOZE_MS);
    } else refresh(true);
  }

  return {
    onGap(_browser: string, gapSec: number): void {
      if (gapSec >= BROWSER_GAP_TOAST_MIN_SEC && mayOpen()) open();
    },
    tick,
    refresh,
    items,
    dismiss: () => snooze(SETUP_SNOOZE_MS),
    actionTaken: () => snooze(SETUP_ACTION_SNOOZE_MS),
    isOpen: () => shownAt !== null,
    getItems: () => (shownAt === null ? [] : items()),
    start(): void {
      stopPolling ??= clock.every(SETUP_POLL_MS, () => ignoreFailure(tick));
    },
    stop(): void {
      stopPolling?.();
      stopPolling = null;
      takeDown();
    },
  };
}
