import { DESKTOP_DEFAULTS, ONE_HOUR_MS, ONE_MINUTE_MS, type Settings } from '@workmosaic/shared';
import type { Verdict } from '../bridge/channels/blocking.ts';
import { askBackend, type ClassifierAccount, LOW_CONFIDENCE } from './askBackend.ts';
import { type Judgement, JudgementCache } from './judgementCache.ts';

const HIGH_CONFIDENCE = 0.9;
const HIGH_CONFIDENCE_LIFETIMES = 3;
const TEXT_CACHE_CAPACITY = 200;
const TEXT_CACHE_LIFETIME_MS = 2 * ONE_HOUR_MS;

const SIGNED_OUT: Judgement = {
  label: 'focus',
  confidence: 0,
  reason: 'Classification failed, defaulting to focus',
};

export interface RuleSettings {
  getSubjectiveBlockList(): readonly unknown[];
  getSettings(): Settings;
}

export const cacheMinutes = (settings: Partial<Settings>): number =>
  settings.ai_cache_duration_minutes ?? DESKTOP_DEFAULTS.ai_cache_duration_minutes;

/** Lists reach the settings from other devices and from extensions, unchecked. A blank entry would match everything. */
export const textsOf = (list: unknown): string[] =>
  Array.isArray(list) ? list.filter((entry) => typeof entry === 'string' && entry.trim() !== '') : [];

const keyOf = (appName: string, windowTitle: string) =>
  [appName, windowTitle].map((text) => text.trim().toLowerCase()).join('|');

/**
 * The backend's judgement of an application by its name and title, and the memory of earlier ones: each holds for the
 * title that it was asked about.
 */
export class TextClassifier {
  /** What is repeated at once. */
  readonly permanentTextClassifications: JudgementCache;
  /** What saves a request. */
  readonly textClassificationCache: JudgementCache;
  readonly #settings: RuleSettings;
  readonly #account: ClassifierAccount;
  readonly #now: () => number;
  #rulesSignature: string | undefined;

  constructor(settings: RuleSettings, account: ClassifierAccount, now: () => number) {
    this.#settings = settings;
    this.#account = account;
    this.#now = now;
    this.permanentTextClassifications = new JudgementCache({
      now,
      lifetimeMs: ({ confidence }) =>
        cacheMinutes(settings.getSettings()) *
        ONE_MINUTE_MS *
        (confidence >= HIGH_CONFIDENCE ? HIGH_CONFIDENCE_LIFETIMES : 1),
    });
    this.textClassificationCache = new JudgementCache({
      now,
      lifetimeMs: () => TEXT_CACHE_LIFETIME_MS,
      capacity: TEXT_CACHE_CAPACITY,
    });
  }

  /** What was lately said of the application with this title, under today's rules. */
  recall(appName: string, windowTitle: string): Judgement | undefined {
    this.#followRules();
    return this.permanentTextClassifications.get(keyOf(appName, windowTitle));
  }

  /** Null when there is no answer to go by. */
  async classifyAppText(appName: string, readTitle: () => Promise<string>): Promise<Verdict | null> {
    const startedMs = this.#now();
    const userId = this.#account.getSession()?.user?.id;
    if (!(await this.#account.ensureValidToken())) return { ...SIGNED_OUT, appName, timestamp: this.#now() };
    // Somebody else has signed in during the wait: the application was opened by the previous person.
    if (this.#account.getSession()?.user?.id !== userId) return null;
    // The title is read only now, because tracking may have been paused during the wait.
    const windowTitle = await readTitle();

    const signature = this.#followRules();
    const key = keyOf(appName, windowTitle);
    const cached = this.textClassificationCache.get(key);
    const rules = textsOf(this.#settings.getSubjectiveBlockList());
    const judgement = cached ?? (await askBackend(this.#account, { appName, windowTitle, rules }));
    // The rules may have changed while the question was out.
    if (!judgement || this.#followRules() !== signature) return null;

    if (!cached) {
      this.textClassificationCache.set(key, judgement);
      if (judgement.confidence >= LOW_CONFIDENCE) this.permanentTextClassifications.set(key, judgement);
    }
    const timestamp = this.#now();
    return {
      ...judgement,
      appName,
      timestamp,
      classification_type: 'text',
      processing_time: timestamp - startedMs,
      ...(cached && { from_cache: true }),
    };
  }

  sweep(): void {
    this.permanentTextClassifications.sweep();
    this.textClassificationCache.sweep();
  }

  /** Forgets what was judged by other rules, and answers the signature of the present ones. */
  #followRules(): string {
    const signature = JSON.stringify([this.#settings.getSubjectiveBlockList()]);
    if (this.#rulesSignature !== undefined && this.#rulesSignature !== signature) {
      console.log('[CLASSIFIER] Subjective lists changed, clearing cache');
      this.permanentTextClassifications.clear();
      this.textClassificationCache.clear();
    }
    this.#rulesSignature = signature;
    return signature;
  }
}
