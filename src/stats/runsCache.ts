import { RUN_FIELDS as FINGERPRINT_FIELDS } from '../bridge/storeRows.ts';
import type { RunRow } from './collapseToRuns.ts';

export { FINGERPRINT_FIELDS };

// Separators that no captured text holds, so that different rows never give the same fingerprint.
const FIELD_END = '\u0001';
const ROW_END = '\u0002';
const SURFACE_END = '\u0003';

export function dayFingerprint(rows: readonly RunRow[]): string {
  const texts = rows.map((row) => FINGERPRINT_FIELDS.map((field) => fieldText(row, field)).join(FIELD_END));
  return `${rows.length}|${texts.sort().join(ROW_END)}`;
}

function fieldText(row: RunRow, field: (typeof FINGERPRINT_FIELDS)[number]): string {
  const value = row[field];
  if (field !== 'surfaces') return String(value ?? '');
  if (Array.isArray(value)) return value.join(SURFACE_END);
  return typeof value === 'string' ? value : '';
}

/** Keeps what was computed from a day's rows for as long as those rows stay as they are. */
export class DayRunsMemo<Value> {
  readonly #maxEntries: number;
  /** The least recently used first. */
  readonly #slots = new Map<string, { fingerprint: string; value: Value }>();

  constructor({ maxEntries = 512 }: { maxEntries?: number } = {}) {
    this.#maxEntries = maxEntries;
  }

  get size(): number {
    return this.#slots.size;
  }

  resolve(key: string, rows: readonly RunRow[], compute: () => Value): Value {
    const fingerprint = dayFingerprint(rows);
    const known = this.#slots.get(key);
    const slot = known?.fingerprint === fingerprint ? known : { fingerprint, value: compute() };
    this.#slots.delete(key);
    this.#slots.set(key, slot);
    for (const oldest of this.#slots.keys()) {
      if (this.#slots.size <= this.#maxEntries) break;
      this.#slots.delete(oldest);
    }
    return slot.value;
  }

  clear(): void {
    this.#slots.clear();
  }
}
