import type { Verdict } from '../bridge/channels/blocking.ts';

/** What the backend said of an application. */
export type Judgement = Pick<Verdict, 'label' | 'confidence' | 'reason'>;

interface CacheRules {
  now: () => number;
  /** Asked at every read, so that a changed setting holds for what is stored already. */
  lifetimeMs: (judgement: Judgement) => number;
  /** When it is full, the older half goes. */
  capacity?: number;
}

export class JudgementCache {
  readonly #rules: CacheRules;
  /** Oldest first. */
  readonly #entries = new Map<string, { judgement: Judgement; timestamp: number }>();

  constructor(rules: CacheRules) {
    this.#rules = rules;
  }

  get size(): number {
    return this.#entries.size;
  }

  get(key: string): Judgement | undefined {
    const entry = this.#entries.get(key);
    if (!entry) return undefined;
    // A clock that was set back must not make an entry last.
    const ageMs = Math.abs(this.#rules.now() - entry.timestamp);
    if (ageMs <= this.#rules.lifetimeMs(entry.judgement)) return entry.judgement;
    this.#entries.delete(key);
    return undefined;
  }

  set(key: string, judgement: Judgement): void {
    const { capacity = Number.POSITIVE_INFINITY, now } = this.#rules;
    this.#entries.delete(key);
    if (this.size >= capacity) {
      for (const oldKey of [...this.#entries.keys()].slice(0, capacity / 2)) this.#entries.delete(oldKey);
    }
    this.#entries.set(key, { judgement, timestamp: now() });
  }

  sweep(): void {
    for (const key of this.#entries.keys()) this.get(key);
  }

  clear(): void {
    this.#entries.clear();
  }
}
