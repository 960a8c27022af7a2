import { dayKeyInZone, shiftDateKey } from '@workmosaic/shared';

export const WINDOW_DAYS = 7;

/** The last `n` days, today first. */
export function lastNDates(nowMs: number, tz: string, n = WINDOW_DAYS): string[] {
  const today = dayKeyInZone(nowMs, tz);
  return Array.from({ length: n }, (_, back) => shiftDateKey(today, -back));
}

/** Nothing from before the day of joining is ever shared; where that day is unknown, only today is. */
export const clampDates = (dates: readonly string[], joinedOn: string | null): string[] =>
  joinedOn ? dates.filter((date) => date >= joinedOn) : dates.slice(0, 1);
