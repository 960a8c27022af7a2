import { dayKeyInZone, shiftDateKey } from '@workmosaic/shared';

export const WINDOW_DAYS = 7;

/** The last `n` days, today first. */
export function lastNDates(nowMs: number, tz: string, n = WINDOW_DAYS): string[] {
  const today = dayKeyInZone(nowMs, tz);
  return Array.from({ length: n }, (_, back) => shiftDateKey(today, -back));
}

/** Nothing from before the day of joining is ever shared; where that day is unknown, only today is. */
export function clampDates(dates: readonly string[], joinedAt: string | undefined, tz: string): string[] {
  const joinedMs = Date.parse(joinedAt ?? '');
  if (Number.isNaN(joinedMs)) return dates.slice(0, 1);
  const joinDate = dayKeyInZone(joinedMs, tz);
  return dates.filter((date) => date >= joinDate);
}
