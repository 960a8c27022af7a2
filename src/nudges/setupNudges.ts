import {
  BROWSER_GAP_TOAST_MIN_SEC,
  browserGapTexts,
  browserNamesMatch,
  ONE_DAY_MS,
  ONE_MINUTE_MS,
  TASK_INFERENCE_CONFIG,
} from '@workmosaic/shared';
import type { BrowserGap, SetupNudgeState } from '../bridge/channels/support.ts';
import type { NoticeOptions, PowerMonitor, Stop } from '../platform/platform.ts';
import { canonicalBrowserName } from '../sensing/index.ts';
import type { Clock } from '../utils/timers.ts';
import { type NudgeSettings, nudgeStateOf, patchNudgeState } from './nudgeState.ts';

const TICK_MS = 5000;
const GAP_CHECKPOINT_MS = ONE_MINUTE_MS;
/** Notices about one browser come on two days, and after that once a week. */
const DAILY_NOTICES = 2;
const NOTICE_WAIT_DAYS = 7;

export interface SetupNudgesNeeds {
  settingsManager: NudgeSettings;
  powerMonitor: Pick<PowerMonitor, 'getSystemIdleTime'>;
  clock: Clock;
  getConnectedBrowsers(): string[];
  /** Throws when the notice could not be posted. */
  showNotification(notice: NoticeOptions): void;
  onNotificationClick(): void;
  /** Called at every tick while a browser is in use whose gap has reached the threshold. */
  onGap(browser: string, gapSec: number): void;
}

/** Pages reach the timeline only through the extension. This counts the time that is lost in browsers without one. */
export class SetupNudges {
  readonly #needs: SetupNudgesNeeds;
  readonly #gaps = new Map<string, number>();
  #browserInFront: string | null = null;
  /** The day that the gaps belong to; undefined before the first tick. */
  #day: string | null | undefined;
  #checkpointAt = Number.NEGATIVE_INFINITY;
  #stopTicking: Stop | null = null;

  constructor(needs: SetupNudgesNeeds) {
    this.#needs = needs;
  }

  onFocusChange(appName: string): void {
    this.#browserInFront = canonicalBrowserName(appName);
  }

  start(): void {
    this.#stopTicking ??= this.#needs.clock.every(TICK_MS, () => this.tick());
  }

  stop(): void {
    this.#stopTicking?.();
    this.#stopTicking = null;
  }

  tick(): void {
    ignoreFailure(() => this.#accrue());
  }

  /** The browsers with unrecorded time, the largest gap first. */
  getBrowserGaps(): BrowserGap[] {
    return [...this.#gaps]
      .map(([browser, seconds]) => ({ browser, gapSec: Math.round(seconds) }))
      .sort((a, b) => b.gapSec - a.gapSec);
  }

  reset(): void {
    this.#gaps.clear();
  }

  seed(browser: string, gapSec: number): void {
    if (browser !== '' && Number.isFinite(gapSec)) this.#gaps.set(browser, gapSec);
  }

  #accrue(): void {
    const { settingsManager, powerMonitor, getConnectedBrowsers, onGap, clock } = this.#needs;
    const { onboarding_completed, last_active_day } = settingsManager.getSettings();
    if (onboarding_completed !== true) return;
    this.#beginDay(last_active_day ?? null);
    const browser = this.#browserInFront;
    if (!browser || powerMonitor.getSystemIdleTime() >= TASK_INFERENCE_CONFIG.IDLE_THRESHOLD_SEC) return;
    if (getConnectedBrowsers().some((name) => browserNamesMatch(name, browser))) {
      this.#closeIncident(browser);
      return;
    }
    // Adds the length of a tick, and not the time since the last one, in which the computer may have slept.
    const gapSec = (this.#gaps.get(browser) ?? 0) + TICK_MS / 1000;
    this.#gaps.set(browser, gapSec);
    if (gapSec >= BROWSER_GAP_TOAST_MIN_SEC) {
      ignoreFailure(() => onGap(browser, gapSec));
      ignoreFailure(() => this.#notify(browser, gapSec));
    }
    if (Math.abs(clock.now() - this.#checkpointAt) >= GAP_CHECKPOINT_MS) this.#checkpoint();
  }

  /** Empties the gaps on a new day. After a restart of the program, the saved gaps of the same day are continued. */
  #beginDay(day: string | null): void {
    if (day === this.#day) return;
    const saved = this.#day === undefined ? this.#state.browser_gap_today : undefined;
    this.#day = day;
    this.#gaps.clear();
    if (saved?.day !== day) return;
    for (const [browser, seconds] of Object.entries(saved.sec)) this.seed(browser, seconds);
  }

  /** Called when the browser's extension is connected. If it is lost again, the notices start from the beginning. */
  #closeIncident(browser: string): void {
    if (this.#gaps.delete(browser)) this.#checkpoint();
    const { [browser]: incident, ...others } = this.#state.os_notif_by_browser ?? {};
    if (incident) this.#write({ os_notif_by_browser: others }, { silent: true });
  }

  #notify(browser: string, gapSec: number): void {
    const [day, state] = [this.#day, this.#state];
    if (!day || !isNoticeDue(state, browser, day)) return;
    const { showNotification, onNotificationClick } = this.#needs;
    showNotification({ ...browserGapTexts(browser, gapSec), onClick: onNotificationClick });
    const fires = (state.os_notif_by_browser?.[browser]?.fires ?? 0) + 1;
    const os_notif_by_browser = { ...state.os_notif_by_browser, [browser]: { fires, last_day: day } };
    this.#write({ os_notif_last_fired_day: day, os_notif_by_browser }, { silent: false });
  }

  #checkpoint(): void {
    if (!this.#day) return;
    this.#checkpointAt = this.#needs.clock.now();
    this.#write(
      { browser_gap_today: { day: this.#day, sec: Object.fromEntries(this.#gaps) } },
      { silent: true },
    );
  }

  get #state(): SetupNudgeState {
    return nudgeStateOf(this.#needs.settingsManager);
  }

  #write(patch: SetupNudgeState, options: { silent: boolean }): void {
    patchNudgeState(this.#needs.settingsManager, patch, options).catch(() => undefined);
  }
}

/** One notice a day over all browsers, and none about what the person has hidden or was told by a toast. */
function isNoticeDue(state: SetupNudgeState, browser: string, today: string): boolean {
  if (state.os_notif_last_fired_day === today || state.hidden_rows?.[`browser:${browser}`]) return false;
  if (state.browser_gap_last_toast?.[browser] === today) return false;
  const incident = state.os_notif_by_browser?.[browser];
  if (!incident) return true;
  const daysSince = (Date.parse(today) - Date.parse(incident.last_day)) / ONE_DAY_MS;
  const isWaiting = daysSince === 0 || (incident.fires >= DAILY_NOTICES && daysSince < NOTICE_WAIT_DAYS);
  return !isWaiting;
}

/** For work that may fail without harm, because the next tick tries it again. */
export function ignoreFailure(work: () => void): void {
  try {
    work();
  } catch {
    // Not logged: a lasting failure would fill the log with a line every five seconds.
  }
}
