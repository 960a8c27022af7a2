import { dayKeyInZone, shiftDateKey } from '@workmosaic/shared';
import { LONGEST_ABSENCE_DAYS } from '../../utils/longestAbsence.ts';

export const WINDOW_DAYS = 7;
/** Older days are shared no more. The relay wouldn't take them for long. */
export const RELAYED_DAYS = LONGEST_ABSENCE_DAYS;

/** The last `n` days, today first. */
export function lastNDates(nowMs: number, tz: string, n = WINDOW_DAYS): string[] {
  const today = dayKeyInZone(nowMs, tz);
  return Array.from({ length: n }, (_, back) => shiftDateKey(today, -back));
}

/**
 * Of the days that the relay takes, the last ones and all since the first that the team hasn't got completely. Under a new
 * key it has none: whoever reads them may have a new computer, too.
 */
export const openDates = (relayed: readonly string[], openFrom: string | null, isKeyNew: boolean): string[] =>
  relayed.filter((date, back) => back < WINDOW_DAYS || isKeyNew || (openFrom !== null && date >= openFrom));

/** Nothing from before the day of joining is ever shared; where that day is unknown, only today is. */
export const clampDates = (dates: readonly string[], joinedOn: string | null): string[] =>
  joinedOn ? dates.filter((date) => date >= joinedOn) : dates.slice(0, 1);
