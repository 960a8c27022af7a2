import { join } from 'node:path';
import {
  messageOf,
  ONE_MINUTE_MS,
  type Outcome,
  parseJson,
  recordOf,
  type Settings,
} from '@workmosaic/shared';
import { getSupabaseClient } from '../auth/index.ts';
import type { Stop } from '../platform/platform.ts';
import type { Sendable } from '../taskInference/index.ts';
import { callEdgeFunction, isEmptyAnswer, type TokenHolder } from '../utils/callEdgeFunction.ts';
import { KeptFile } from '../utils/storedFile.ts';
import type { Clock } from '../utils/timers.ts';
import { type RecapStore, recapPayload, yesterdayOf } from './recapPayload.ts';

const STAGE_INTERVAL_MS = 15 * ONE_MINUTE_MS;
/** By then yesterday's finished work is usually listed, so the mail needn't wait for the next regular tick. */
const AFTER_LAUNCH_MS = 3 * ONE_MINUTE_MS;
const SEND_TIMEOUT_MS = 90_000;
const REPLACE_AGAIN_MS = ONE_MINUTE_MS;
const TAG = '[dailyEmailSender]';

export interface DailyEmailDeps {
  settingsManager: {
    getSettings(): Partial<Settings> | null;
    onChange(listener: (change: { changes: Partial<Settings> }) => void): Stop;
    account: {
      /** Resolves when no switch of accounts is under way. During one, the settings are still the previous person's. */
      whenTransitionSettled(): Promise<void>;
      needsTransition(userId: string): boolean;
    };
  };
  authManager: TokenHolder;
  userDataDir: string;
  getTaskEventStore(): RecapStore | undefined;
  sendable: Pick<Sendable, 'version'>;
  clock: Clock;
  callProcedure?: typeof callProcedure;
}

/** Sends the given token. The data client by itself would use the token of whoever is signed in by then. */
async function callProcedure(name: string, args: object, accessToken: string): Promise<void> {
  const { error } = await getSupabaseClient()
    .rpc(name, args)
    .setHeader('Authorization', `Bearer ${accessToken}`);
  if (error) throw new Error(error.message);
}

/** Keeps yesterday's recap staged at the backend, which sends it at the person's time, for as long as they want it. */
export class DailyEmailSender {
  readonly #deps: DailyEmailDeps;
  #staging: Promise<void> | null = null;
  readonly #file: KeptFile;
  /** By person, the day whose recap may lie at the backend. It has to be taken back once it isn't wanted any more. */
  #staged: Record<string, string> = {};
  /** The person no longer wants it as it lies there, and it may be due soon. */
  #isOutdated = false;
  #stops: Stop[] = [];
  #stopRetry: Stop = () => undefined;

  constructor(deps: DailyEmailDeps) {
    this.#deps = deps;
    this.#file = new KeptFile(join(deps.userDataDir, 'staged-recaps.json'), (text) => {
      this.#staged = { ...(recordOf(parseJson(text)) as Record<string, string>), ...this.#staged };
    });
  }

  start(): void {
    if (this.#stops.length > 0) return;
    this.#file.tryToRead();
    const { clock, settingsManager, sendable } = this.#deps;
    const tick = () => void this.checkAndStage();
    const replace = () => {
      this.#isOutdated = true;
      tick();
    };
    let limits = sendable.version;
    this.#stops = [
      clock.after(AFTER_LAUNCH_MS, tick),
      clock.every(STAGE_INTERVAL_MS, tick),
      settingsManager.onChange(({ changes }) => {
        if ('daily_email_enabled' in changes && !changes.daily_email_enabled) void this.unstageYesterday();
        // The mail may be due before the next tick. What is being staged just now was read before the change.
        if (limits !== sendable.version || 'daily_email_time' in changes)
          void Promise.resolve(this.#staging).then(replace);
        limits = sendable.version;
      }),
    ];
    tick();
  }

  stop(): void {
    for (const stop of [...this.#stops.splice(0), this.#stopRetry]) stop();
  }

  /** Stages the whole day anew: the backend keeps one recap a day. Never fails; the next tick tries again. */
  checkAndStage(): Promise<void> {
    this.#staging ??= this.#stage()
      .catch((error) => {
        console.warn(`${TAG} daily_email_stage_failed:`, messageOf(error));
        if (!this.#isOutdated) return;
        this.#stopRetry();
        this.#stopRetry = this.#deps.clock.after(REPLACE_AGAIN_MS, () => void this.checkAndStage());
      })
      .finally(() => {
        this.#staging = null;
      });
    return this.#staging;
  }

  async #stage(): Promise<void> {
    const { settingsManager, clock, getTaskEventStore, callProcedure: call = callProcedure } = this.#deps;
    await settingsManager.account.whenTransitionSettled();
    const [settings, userId, store] = [settingsManager.getSettings(), this.#userId(), getTaskEventStore()];
    if (!settings || !userId || settingsManager.account.needsTransition(userId)) return;
    if (!settings.daily_email_enabled) return this.#takeBack(userId);
    // After a landing in the west, the day that seemed to be over goes on.
    if (this.#staged[userId] > yesterdayOf(settings, clock.now())) await this.#takeBack(userId);
    if (!store) return;
    const recapOf = (options?: { requireReady: boolean }) =>
      recapPayload(store, userId, settings, clock.now(), options);
    const payload = recapOf();
    if (!payload) {
      // Too little is left of the day since something of it was excluded.
      if (!recapOf({ requireReady: false })) await this.#takeBack(userId);
      return;
    }
    const token = await this.#tokenOf(userId);
    if (!token || !settingsManager.getSettings()?.daily_email_enabled) return;
    this.#note(userId, payload.local_date);
    const { local_date, tz, send_time, blocks, recap } = payload;
    const day = { p_local_date: local_date, p_tz: tz, p_send_time: send_time };
    await call('stage_daily_email', { ...day, p_blocks: blocks, p_runs_count: null, p_recap: recap }, token);
    this.#isOutdated = false;
  }

  /** Never fails. What can't be taken back now is tried again, also after a restart. */
  async unstageYesterday(): Promise<void> {
    const { settingsManager, clock } = this.#deps;
    const userId = this.#userId();
    if (!userId) return;
    // Another computer, or an earlier version of the program, may have staged it.
    this.#note(userId, yesterdayOf(settingsManager.getSettings(), clock.now()));
    // A staging call that arrives after the unstaging one would bring the mail back.
    await this.#staging;
    await this.checkAndStage();
  }

  async #takeBack(userId: string): Promise<void> {
    const { settingsManager, clock, callProcedure: call = callProcedure } = this.#deps;
    const localDate = this.#staged[userId];
    if (!localDate) return;
    this.#isOutdated = true;
    // An earlier one has been sent.
    if (localDate >= yesterdayOf(settingsManager.getSettings(), clock.now())) {
      const token = await this.#tokenOf(userId);
      if (!token) return;
      await call('unstage_daily_email', { p_local_date: localDate }, token);
    }
    this.#note(userId, null);
    this.#isOutdated = false;
  }

  #note(userId: string, localDate: string | null): void {
    const { [userId]: known = null, ...others } = this.#staged;
    if (known === localDate) return;
    this.#staged = localDate === null ? others : { ...others, [userId]: localDate };
    try {
      this.#file.write(() => JSON.stringify(this.#staged));
    } catch (error) {
      console.warn(`${TAG} staged day not noted:`, messageOf(error));
    }
  }

  /** For developers: sends yesterday's mail at once, even if the day isn't final. The staged mail is sent as well. */
  async sendNow(): Promise<Outcome> {
    const { settingsManager, authManager, clock, getTaskEventStore } = this.#deps;
    const [settings, userId, store] = [settingsManager.getSettings(), this.#userId(), getTaskEventStore()];
    if (!settings) return { success: false, error: 'no_settings' };
    if (!userId) return { success: false, error: 'not_signed_in' };
    if (!store) return { success: false, error: 'no_store' };
    try {
      const body = recapPayload(store, userId, settings, clock.now(), { requireReady: false });
      if (!body) return { success: false, error: 'no_blocks' };
      const options = { body, timeoutMs: SEND_TIMEOUT_MS, expectedUserId: userId };
      const answer = await callEdgeFunction<object>(authManager, 'send-daily-email', options);
      return isEmptyAnswer(answer) ? { success: false, error: 'send_failed' } : { success: true, ...answer };
    } catch (error) {
      return { success: false, error: messageOf(error) };
    }
  }

  #userId(): string | undefined {
    return this.#deps.authManager.getSession()?.user?.id;
  }

  /** Null if somebody else has signed in by then. */
  async #tokenOf(userId: string): Promise<string | null> {
    const { authManager } = this.#deps;
    if (!(await authManager.ensureValidToken())) throw new Error('no_valid_token');
    return (this.#userId() === userId && authManager.getSession()?.access_token) || null;
  }
}
