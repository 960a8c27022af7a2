import { ONE_DAY_MS } from './durations.ts';
import { daysBetweenKeys } from './shiftDateKey.ts';
import { formatDayWithoutYear } from './timeTexts.ts';
import { dayKeyInZone } from './zonedTime.ts';

/** "Tuesday, March 10"; "Saturday, March 7 to Monday, March 9"; for a week or more, "March 7 to March 13". */
export function daysLabel(firstKey: string, lastKey: string): string {
  const days = [...new Set([firstKey, lastKey])].map(formatDayWithoutYear);
  const isLong = daysBetweenKeys(firstKey, lastKey) >= 6;
  return days.map((day) => (isLong ? day.replace(/^\w+, /, '') : day)).join(' to ');
}

/** A stretch of time by the days that hold most of its first and of its last 24 hours. */
export function windowLabel(
  { startMs, endMs }: { startMs: number; endMs: number },
  timeZone: string,
): string {
  const halfMs = Math.min(endMs - startMs, ONE_DAY_MS) / 2;
  return daysLabel(dayKeyInZone(startMs + halfMs, timeZone), dayKeyInZone(endMs - halfMs, timeZone));
}
