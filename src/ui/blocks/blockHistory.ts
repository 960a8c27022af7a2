import { ONE_DAY_MS } from '@workmosaic/shared';
import {
  localDateInZone,
  MONTH_SHORT_NAMES,
  WEEKDAY_SHORT_NAMES,
  weekStartInZone,
  type YearMonth,
} from '../time/index.ts';

/** Six weeks of seven days: the most that a month touches. */
export const FOCUS_CALENDAR_CELLS = 42;

const twoDigits = (value: number) => String(value).padStart(2, '0');

/** YYYY-MM */
export const yearMonthKey = ({ year, month }: YearMonth): string =>
  `${String(year).padStart(4, '0')}-${twoDigits(month + 1)}`;

/** YYYY-MM-DD */
export const monthDayKey = (month: YearMonth, day: number): string =>
  `${yearMonthKey(month)}-${twoDigits(day)}`;

export const daysInMonth = (year: number, month: number): number => new Date(year, month + 1, 0).getDate();

/** 0 is Sunday. */
export const firstWeekdayOfMonth = (year: number, month: number): number => new Date(year, month, 1).getDay();

/** Mon, Jan 5 */
export function formatWeekdayMonthDay({ year, month }: YearMonth, day: number): string {
  return `${WEEKDAY_SHORT_NAMES[new Date(year, month, day).getDay()]}, ${MONTH_SHORT_NAMES[month]} ${day}`;
}

/** "Today", "Yesterday", "2 days ago" to "14 days ago"; empty for any other day. */
export function relativeDayLabel(dayKey: string, todayKey: string): string {
  const daysBack = Math.round((Date.parse(todayKey) - Date.parse(dayKey)) / ONE_DAY_MS);
  if (daysBack === 0) return 'Today';
  if (daysBack === 1) return 'Yesterday';
  return daysBack > 1 && daysBack <= 14 ? `${daysBack} days ago` : '';
}

/** How strongly a day of the calendar is tinted by its number of blocks. */
export function blockHeatOpacity(blocks: number): number {
  if (blocks <= 0) return 0;
  if (blocks <= 2) return 0.22;
  if (blocks <= 4) return 0.45;
  return blocks <= 6 ? 0.68 : 0.92;
}

/** Items by their day in the zone, in the order in which they come; what has no readable instant is left out. */
export function groupByDay<T>(
  items: readonly T[],
  timezone: string,
  instantOf: (item: T) => string | null | undefined,
): Map<string, T[]> {
  const days = new Map<string, T[]>();
  for (const item of items) {
    const key = localDateInZone(instantOf(item), timezone);
    if (key === undefined) continue;
    const day = days.get(key);
    if (day) day.push(item);
    else days.set(key, [item]);
  }
  return days;
}

/** How many blocks happened since Sunday 0:00 in the zone. Instants are ISO 8601 in UTC and compare as texts. */
export function countSinceWeekStart(
  rows: readonly { occurred_at: string }[],
  timezone: string,
  nowMs = Date.now(),
): number {
  const weekStart = weekStartInZone(nowMs, timezone);
  return rows.filter((row) => row.occurred_at >= weekStart).length;
}
