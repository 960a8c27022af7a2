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

/** Prompts members of a team in the main window until their work is recorded, because the team relies on timelines. */
export class SetupWindowController {
  readonly #needs: SetupWindowNeeds;
  /** Null while the prompt is down. */
  #shownAt: number | null = null;
  #snoozedUntil = 0;
  #stopPolling: Stop | null = null;

  constructor(needs: SetupWindowNeeds) {
    this.#needs = needs;
  }

  start(): void {
    this.#stopPolling ??= this.#needs.clock.every(SETUP_POLL_MS, () => ignoreFailure(() => this.tick()));
  }

  stop(): void {
    this.#stopPolling?.();
    this.#stopPolling = null;
    this.#takeDown();
  }

  onGap(_browser: string, gapSec: number): void {
    if (gapSec >= BROWSER_GAP_TOAST_MIN_SEC && this.#mayOpen()) this.#open();
  }

  tick(): void {
    const { clock, isWindowVisible } = this.#needs;
    if (this.#shownAt === null) {
      // A browser's gap opens the prompt only in `onGap`, while that browser is in front.
      if (this.#mayOpen() && this.#lacksAccessibility(false)) this.#open();
    } else if (clock.now() - this.#shownAt >= SETUP_POLL_MS && !isWindowVisible()) {
      // Hiding the window means "Not now"; one that has only just been shown may still be painting.
      this.#snooze(SETUP_SNOOZE_MS);
    } else this.refresh(true);
  }

  refresh(forceFresh = false): void {
    if (this.#shownAt === null) return;
    const toFix = this.items(forceFresh);
    if (toFix.length > 0) this.#needs.update(toFix);
    else this.#takeDown();
  }

  items(forceFresh = false): SetupItem[] {
    const { isMember, getConnected, getGaps } = this.#needs;
    // Somebody else may have signed in since the prompt came up.
    if (!isMember()) return [];
    const connected = getConnected();
    const browsers = getGaps()
      .filter(({ gapSec }) => gapSec >= BROWSER_GAP_TOAST_MIN_SEC)
      .filter(({ browser }) => !connected.some((name) => browserNamesMatch(name, browser)))
      .map((gap): SetupItem => ({ kind: 'browser', ...gap }));
    return this.#lacksAccessibility(forceFresh) ? [{ kind: 'accessibility' }, ...browsers] : browsers;
  }

  dismiss(): void {
    this.#snooze(SETUP_SNOOZE_MS);
  }

  actionTaken(): void {
    this.#snooze(SETUP_ACTION_SNOOZE_MS);
  }

  isOpen(): boolean {
    return this.#shownAt !== null;
  }

  getItems(): SetupItem[] {
    return this.#shownAt === null ? [] : this.items();
  }

  #lacksAccessibility(forceFresh: boolean): boolean {
    return this.#needs.isMac && !this.#needs.hasAccessibility(forceFresh);
  }

  #mayOpen(): boolean {
    const { clock, isOnboardingComplete } = this.#needs;
    return this.#shownAt === null && clock.now() >= this.#snoozedUntil && isOnboardingComplete();
  }

  #open(): void {
    const toFix = this.items();
    if (toFix.length > 0 && this.#needs.show(toFix)) this.#shownAt = this.#needs.clock.now();
  }

  #takeDown(): void {
    if (this.#shownAt === null) return;
    this.#shownAt = null;
    ignoreFailure(() => this.#needs.update([]));
  }

  #snooze(durationMs: number): void {
    this.#snoozedUntil = this.#needs.clock.now() + durationMs;
    this.#takeDown();
  }
}
