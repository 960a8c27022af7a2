const COLD_MONTHS_CAP = 12;

/** The month (YYYY-MM) that a row counts for; empty when it names no day. */
export function monthOf(row: { local_date?: unknown; occurred_at?: unknown }): string {
  const day = typeof row.local_date === 'string' ? row.local_date : String(row.occurred_at ?? '');
  return day.length >= 7 ? day.slice(0, 7) : '';
}

/** The answers for the months that were looked at last. */
export class MonthResults<Result> {
  /** The least recently used first. */
  readonly #results = new Map<string, Result>();

  get(key: string): Result | undefined {
    const result = this.#results.get(key);
    if (result !== undefined) this.set(key, result);
    return result;
  }

  set(key: string, result: Result): void {
    this.#results.delete(key);
    this.#results.set(key, result);
    for (const oldest of this.#results.keys()) {
      if (this.#results.size <= COLD_MONTHS_CAP) break;
      this.#results.delete(oldest);
    }
  }

  drop(key: string): void {
    this.#results.delete(key);
  }

  clear(): void {
    this.#results.clear();
  }
}
