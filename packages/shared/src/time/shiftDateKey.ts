import { ONE_DAY_MS } from './durations.ts';

/** Counted at noon UTC, so that no clock change skips or repeats a day. */
export function shiftDateKey(key: string, days: number): string {
  const noon = new Date(`${key}T12:00:00Z`);
  noon.setUTCDate(noon.getUTCDate() + days);
  return noon.toISOString().slice(0, 10);
}

/** Whole days from one key to another; negative when the second is the earlier. */
export function daysBetweenKeys(fromKey: string, toKey: string): number {
  return Math.round((Date.parse(toKey) - Date.parse(fromKey)) / ONE_DAY_MS);
}

/** Every key from the first to the last, both included. */
export function dayKeysBetween(fromKey: string, toKey: string): string[] {
  return Array.from({ length: daysBetweenKeys(fromKey, toKey) + 1 }, (_, days) =>
    shiftDateKey(fromKey, days),
  );
}
