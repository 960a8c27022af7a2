import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { aiClassificationLevel, messageOf, ONE_MINUTE_MS, TASK_INFERENCE_CONFIG } from '@workmosaic/shared';
import type { Verdict } from '../bridge/channels/blocking.ts';
import type { Stop } from '../platform/platform.ts';
import { isAppListed, isSameApp } from '../sensing/index.ts';
import { logAppError } from '../utils/appErrorsLogger.ts';
import type { Clock } from '../utils/timers.ts';
import { within } from '../utils/within.ts';
import type { ClassifierAccount } from './askBackend.ts';
import { type RuleSettings, TextClassifier, textsOf } from './textClassifier.ts';

/** A window that is still loading tells little, and one that is left at once needs no request. */
const NEW_APP_DELAY_MS = 5000;
const REQUEST_SPACING_MS = 3000;
const SPACING_MARGIN_MS = 100;
const ASK_AGAIN_MS = ONE_MINUTE_MS;
/** An application that hangs tells its title late or never, and is judged by its name. */
const TITLE_LIMIT_MS = 3000;
const SWEEP_EVERY_MS = 5 * ONE_MINUTE_MS;
/** For an application that was asked to close, and perhaps asks whether to save. */
const TIME_TO_CLOSE_MS = 5 * ONE_MINUTE_MS;
/** What the sensors call a window that nothing identifies. */
const UNIDENTIFIED = 'Unknown';
const inLowerCase = (names: readonly string[]): ReadonlySet<string> =>
  new Set(names.map((name) => name.toLowerCase()));
/** What the system lays over the application in front for a moment, such as a question, a notice or the Start menu. */
const PASSING_SURFACES = inLowerCase([
  UNIDENTIFIED,
  ...[
    'SecurityAgent',
    'UserNotificationCenter',
    'CoreServicesUIAgent',
    'coreautha',
    'universalAccessAuthWarn',
  ],
  ...['SearchHost', 'SearchApp', 'ShellExperienceHost', 'ShellHost', 'StartMenuExperienceHost'],
]);
export const isPassingSurface = (appName: string) => PASSING_SURFACES.has(appName.toLowerCase());
/** Beside these: this program, and what covers a locked screen. */
const NO_APPLICATIONS = inLowerCase(['', 'Workmosaic', ...TASK_INFERENCE_CONFIG.IGNORED_NATIVE_APPS]);
const LEGACY_FILE = 'permanent-text-classifications.json';

const STATIC_BLOCK = {
  label: 'distract',
  confidence: 1,
  reason: 'App is in static block list (blacklist)',
  classification_type: 'static_block',
} as const;

const FALLBACK = {
  label: 'focus',
  confidence: 0.5,
  reason: 'Text classification uncertain — defaulting to safe',
  classification_type: 'text_fallback',
} as const;

interface ClassifierSettings extends RuleSettings {
  isActive(): boolean;
  isOnBreak(): boolean;
  getStaticBlockList(): readonly unknown[];
  readonly lists: { isAppInNoScanList(appName: string): boolean };
}

interface NativeReaders {
  getFrontmostAppInfo(): { appName: string; pid?: number | null } | null;
  /** The one that the window has now. */
  getWindowTitle(appName: string, pid: number): string | Promise<string>;
  /** The system lets nobody read titles without a permission. */
  canReadTitles(): boolean;
  /** The person keeps titles to themselves during a pause, and those of some applications always. */
  mayReadTitle(appName: string): boolean;
}

interface ClassifierNeeds {
  settingsManager: ClassifierSettings;
  authManager: ClassifierAccount & { addAuthCallback(listener: (session: unknown) => void): unknown };
  clock: Clock;
  userDataDir: string;
}

export class DistractionClassifier {
  readonly #settings: ClassifierSettings;
  readonly #clock: Clock;
  readonly #text: TextClassifier;
  readonly #stopSweep: Stop;
  #stopScheduleWatch: Stop = () => undefined;
  readonly #knownApps = new Set<string>();
  readonly #pendingEvaluations = new Map<string, Stop>();
  #readers: NativeReaders = {
    getFrontmostAppInfo: () => null,
    getWindowTitle: () => '',
    canReadTitles: () => true,
    mayReadTitle: () => true,
  };
  #onResult: ((verdict: Verdict) => void) | null = null;
  #onOff: () => void = () => undefined;
  #justThisOnceApp = '';
  #closingApp = '';
  #stopTimeToClose: Stop = () => undefined;
  #lastTextAPICall = 0;
  /** Counts what comes to the front: an answer holds for the visit that it was asked about. */
  #visit = 0;
  #wasOnBreak = false;
  #wasActive: boolean;

  constructor({ settingsManager, authManager, clock, userDataDir }: ClassifierNeeds) {
    this.#settings = settingsManager;
    this.#clock = clock;
    this.#text = new TextClassifier(settingsManager, authManager, clock.now);
    this.#stopSweep = clock.every(SWEEP_EVERY_MS, () => this.#text.sweep());
    this.#wasActive = settingsManager.isActive();
    this.#watchSchedule();
    authManager.addAuthCallback((session) => {
      if (session) return;
      this.#text.textClassificationCache.clear();
      console.log('[CLASSIFIER] Cleared caches (auth loss)');
    });
    rm(join(userDataDir, LEGACY_FILE), { force: true }).catch((error: unknown) => {
      console.warn(`[CLASSIFIER] Could not remove ${LEGACY_FILE}:`, messageOf(error));
    });
  }

  setResultCallback(onResult: (verdict: Verdict) => void): void {
    this.#onResult = onResult;
  }

  /** Called within a minute of the schedule's end, or of blocking being switched off. */
  setOffCallback(onOff: () => void): void {
    this.#onOff = onOff;
  }

  /** Readers that aren't given stay as they are. */
  setNativeReaders(readers: Partial<NativeReaders>): void {
    const given = Object.entries(readers).filter(([, reader]) => reader !== undefined);
    this.#readers = { ...this.#readers, ...Object.fromEntries(given) };
  }

  get cacheStatus() {
    return {
      textClassifications: this.#text.textClassificationCache.size,
      permanentClassifications: this.#text.permanentTextClassifications.size,
    };
  }

  /**
   * Call it once each time that an application comes to the front. Null when it is left alone, or will be judged later.
   * The person's lists hold at every level of classification; the level decides about the rest.
   */
  async handleFocusChange(
    appName: string,
    timestamp = this.#clock.now(),
    processId: number | null = null,
  ): Promise<Verdict | null> {
    if (isPassingSurface(appName) || NO_APPLICATIONS.has(appName.trim().toLowerCase())) return null;
    const visit = ++this.#visit;
    if (!isSameApp(this.#closingApp, appName)) this.#endTimeToClose();
    if (!this.mayBlock(appName)) return null;
    this.#justThisOnceApp = '';

    if (isAppListed(textsOf(this.#settings.getStaticBlockList()), appName)) {
      return this.#report({ ...STATIC_BLOCK, appName, timestamp: this.#clock.now() }, processId);
    }
    if (!this.#mayAskBackend()) return null;
    const recalled = this.#text.recall(appName, await this.#windowTitleOf(appName));
    if (!this.#isStillInQuestion(appName, visit)) return null;
    if (recalled) return this.#report({ ...recalled, appName, timestamp: this.#clock.now() });

    const delayMs = this.#delayBeforeAsking(appName, timestamp);
    this.#knownApps.add(appName);
    if (delayMs === 0) return this.#evaluate(appName, visit);
    this.#scheduleEvaluation(appName, delayMs, visit);
    return null;
  }

  /** Whether blocking is on, and the person has neither allowed this application nor had it asked to close. */
  mayBlock(appName: string): boolean {
    if (!this.#isBlockingInForce() || this.#settings.lists.isAppInNoScanList(appName)) return false;
    return !isSameApp(this.#justThisOnceApp, appName) && !isSameApp(this.#closingApp, appName);
  }

  /** Leaves the application alone until the focus moves to another that may be blocked. */
  allowAppJustThisOnce(appName: string): void {
    this.#justThisOnceApp = appName;
  }

  /** Leaves the application alone until the focus moves to another, or for a few minutes: it may stay. */
  giveTimeToClose(appName: string): void {
    this.#endTimeToClose();
    this.#closingApp = appName;
    this.#stopTimeToClose = this.#clock.after(TIME_TO_CLOSE_MS, () => {
      this.#closingApp = '';
      void this.judgeAppInFront();
    });
  }

  #endTimeToClose(): void {
    this.#stopTimeToClose();
    this.#closingApp = '';
  }

  /** Judges the application in front anew, also one that was allowed just this once. */
  async recheckCurrentApp(): Promise<Verdict | null> {
    this.#justThisOnceApp = '';
    return this.judgeAppInFront();
  }

  async judgeAppInFront(): Promise<Verdict | null> {
    const front = this.#getCurrentFocusedApp();
    if (!front) {
      console.log('[CLASSIFIER] No focused app to re-check');
      return null;
    }
    if (isPassingSurface(front.appName)) {
      const visit = this.#visit;
      this.#later(front.appName, NEW_APP_DELAY_MS, () => visit === this.#visit && this.judgeAppInFront());
      return null;
    }
    return this.handleFocusChange(front.appName, this.#clock.now(), front.pid ?? null);
  }

  resetSession(): void {
    this.#knownApps.clear();
    for (const appName of this.#pendingEvaluations.keys()) this.#cancelEvaluation(appName);
  }

  /** An answer that is still on its way reaches nobody. */
  cleanup(): void {
    this.resetSession();
    this.#stopSweep();
    this.#stopTimeToClose();
    this.#stopScheduleWatch();
    this.#onResult = null;
  }

  /**
   * Has the application in front judged when the schedule begins, since nothing was judged when it was opened. Looks at
   * each full minute, at which schedules begin and end.
   */
  #watchSchedule(): void {
    const untilNextMinuteMs = ONE_MINUTE_MS - (this.#clock.now() % ONE_MINUTE_MS);
    this.#stopScheduleWatch = this.#clock.after(untilNextMinuteMs, () => {
      this.#watchSchedule();
      const wasActive = this.#wasActive;
      this.#wasActive = this.#settings.isActive();
      if (!this.#wasActive) this.#onOff();
      else if (!wasActive) void this.recheckCurrentApp();
    });
  }

  #isBlockingInForce(): boolean {
    const settings = this.#settings;
    if (!settings.getSettings().onboarding_completed) {
      console.log('[CLASSIFIER] Onboarding incomplete, skipping');
      return false;
    }
    this.#wasActive = settings.isActive();
    if (!this.#wasActive) return false;
    const isOnBreak = settings.isOnBreak();
    if (isOnBreak !== this.#wasOnBreak) {
      console.log(isOnBreak ? '[CLASSIFIER] On break, skipping' : '[CLASSIFIER] Break ended, resuming');
    }
    this.#wasOnBreak = isOnBreak;
    return !isOnBreak;
  }

  #mayAskBackend(): boolean {
    const level = aiClassificationLevel(this.#settings.getSettings());
    return level !== 'off' && (level !== 'app_name_title' || this.#readers.canReadTitles());
  }

  #mayReadTitle(appName: string): boolean {
    const level = aiClassificationLevel(this.#settings.getSettings());
    return level === 'app_name_title' && this.#readers.mayReadTitle(appName);
  }

  /** Asked again after every wait: the person may have taken a break, allowed the application or left it. */
  #isStillInQuestion(appName: string, visit: number): boolean {
    if (visit !== this.#visit || !this.mayBlock(appName) || !this.#mayAskBackend()) return false;
    const inFront = this.#getCurrentFocusedApp()?.appName ?? UNIDENTIFIED;
    if (inFront === UNIDENTIFIED || isSameApp(inFront, appName)) return true;
    if (isPassingSurface(inFront)) {
      this.#scheduleEvaluation(appName, NEW_APP_DELAY_MS, visit);
      return false;
    }
    console.log(`[CLASSIFIER] Scheduled check for ${appName} dropped: ${inFront} is in front`);
    return false;
  }

  #delayBeforeAsking(appName: string, nowMs: number): number {
    if (!this.#knownApps.has(appName)) return NEW_APP_DELAY_MS;
    const elapsedMs = Math.abs(nowMs - this.#lastTextAPICall);
    return elapsedMs < REQUEST_SPACING_MS ? REQUEST_SPACING_MS - elapsedMs + SPACING_MARGIN_MS : 0;
  }

  #scheduleEvaluation(appName: string, delayMs: number, visit: number): void {
    this.#later(
      appName,
      delayMs,
      () => this.#isStillInQuestion(appName, visit) && this.#evaluate(appName, visit),
    );
  }

  #later(appName: string, delayMs: number, judge: () => unknown): void {
    this.#cancelEvaluation(appName);
    const stop = this.#clock.after(delayMs, () => {
      this.#pendingEvaluations.delete(appName);
      void judge();
    });
    this.#pendingEvaluations.set(appName, stop);
  }

  #cancelEvaluation(appName: string): void {
    this.#pendingEvaluations.get(appName)?.();
    this.#pendingEvaluations.delete(appName);
  }

  /** Never fails. */
  async #evaluate(appName: string, visit: number): Promise<Verdict | null> {
    try {
      const answer = await this.#text.classifyAppText(appName, () => this.#windowTitleOf(appName));
      this.#lastTextAPICall = this.#clock.now();
      if (!this.#isStillInQuestion(appName, visit)) return null;
      const isClear = answer && answer.label !== 'depends';
      const verdict = this.#report(isClear ? answer : { ...FALLBACK, appName, timestamp: this.#clock.now() });
      // Without an answer: a computer that has just woken up has no network yet, and the application may stay for hours.
      if (!answer?.classification_type) this.#scheduleEvaluation(appName, ASK_AGAIN_MS, visit);
      return verdict;
    } catch (error) {
      console.error('[CLASSIFIER] Classification failed:', error);
      logAppError('classify_failed', { stage: 'other' });
      return null;
    }
  }

  /** One visit gets one verdict: an evaluation that still waits would bring a second. */
  #report(judged: Verdict, processId = this.#processInFrontOf(judged.appName)): Verdict {
    const verdict = { ...judged, processId };
    this.#cancelEvaluation(verdict.appName);
    this.#onResult?.(verdict);
    return verdict;
  }

  #getCurrentFocusedApp() {
    try {
      return this.#readers.getFrontmostAppInfo();
    } catch {
      return null;
    }
  }

  /** Null once the focus has moved on. */
  #processInFrontOf(appName: string): number | null {
    const front = this.#getCurrentFocusedApp();
    return front && isSameApp(front.appName, appName) ? (front.pid ?? null) : null;
  }

  /** Empty once the focus has moved on: the title in front would be another application's. */
  async #windowTitleOf(appName: string): Promise<string> {
    const pid = this.#processInFrontOf(appName);
    if (pid === null || !this.#mayReadTitle(appName)) return '';
    try {
      const title = await within(TITLE_LIMIT_MS, this.#readers.getWindowTitle(appName, pid), this.#clock);
      if (typeof title !== 'string') return '';
      // Tracking may have been paused, or another window opened, during the read.
      return this.#mayReadTitle(appName) && this.#processInFrontOf(appName) === pid ? title : '';
    } catch {
      return '';
    }
  }
}
