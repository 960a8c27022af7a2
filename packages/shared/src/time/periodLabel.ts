import { daysBetweenKeys } from './shiftDateKey.ts';
import { formatDayWithoutYear } from './timeTexts.ts';

/** "Tuesday, March 10"; "Saturday, March 7 to Monday, March 9"; for a week or more, "March 7 to March 13". */
export function daysLabel(firstKey: string, lastKey: string): string {
  const days = [...new Set([firstKey, lastKey])].map(formatDayWithoutYear);
  const isLong = daysBetweenKeys(firstKey, lastKey) >= 6;
  return days.map((day) => (isLong ? day.replace(/^\w+, /, '') : day)).join(' to ');
}
