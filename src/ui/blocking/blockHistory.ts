import {
  dayKeyInZone,
  dayStartInZone,
  daysIntoWeek,
  ONE_DAY_MS,
  ONE_HOUR_MS,
  ONE_MINUTE_MS,
} from '@workmosaic/shared';
import { formatDayHeading, formatMonthDay, weekStartInZone, type YearMonth } from '../time/index.ts';

const twoDigits = (value: number) => String(value).padStart(2, '0');

/** YYYY-MM */
export const yearMonthKey = ({ year, month }: YearMonth): string =>
  `${String(year).padStart(4, '0')}-${twoDigits(month + 1)}`;

/** YYYY-MM-DD */
export const monthDayKey = (month: YearMonth, day: number): string =>
  `${yearMonthKey(month)}-${twoDigits(day)}`;

/** The day that a calendar in the zone shows; `month` counts from 0. */
export function zonedToday(timezone: string, nowMs = Date.now()) {
  const dayKey = dayKeyInZone(nowMs, timezone);
  const [year, month, day] = dayKey.split('-').map(Number);
  return { year, month: month - 1, day, monthKey: dayKey.slice(0, 7), dayKey };
}

/** "now", "5m", "3h", "Yesterday", "4d"; the date beyond a week, or in the future. */
export function formatShortAgo(instant: string, nowMs = Date.now()): string {
  const agoMs = nowMs - Date.parse(instant);
  const days = Math.floor(agoMs / ONE_DAY_MS);
  if (!(agoMs >= 0 && days < 7)) {
    return formatMonthDay(new Date(instant));
  }
  if (agoMs < ONE_MINUTE_MS) return 'now';
  if (agoMs < ONE_HOUR_MS) return `${Math.floor(agoMs / ONE_MINUTE_MS)}m`;
  if (days === 0) return `${Math.floor(agoMs / ONE_HOUR_MS)}h`;
  return days === 1 ? 'Yesterday' : `${days}d`;
}

export const daysInMonth = (year: number, month: number): number => new Date(year, month + 1, 0).getDate();

/** How many days of its week lie before a month. */
export const firstWeekdayOfMonth = (year: number, month: number): number =>
  daysIntoWeek(new Date(year, month, 1).getDay());

/** Mon, Jan 5 */
export function formatWeekdayMonthDay({ year, month }: YearMonth, day: number): string {
  return formatDayHeading(new Date(year, month, day));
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
  // Asking the zone is slow, and an item is mostly of the same day as the one before.
  let [key, fromMs, toMs] = ['', 0, 0];
  for (const item of items) {
    const atMs = Date.parse(instantOf(item) ?? '');
    if (Number.isNaN(atMs)) continue;
    if (atMs < fromMs || atMs >= toMs) {
      key = dayKeyInZone(atMs, timezone);
      fromMs = dayStartInZone(Date.parse(key), timezone);
      toMs = dayStartInZone(Date.parse(key) + ONE_DAY_MS, timezone);
    }
    const day = days.get(key);
    if (day) day.push(item);
    else days.set(key, [item]);
  }
  return days;
}

/** How many blocks happened since the week began in the zone. Instants are ISO 8601 in UTC and compare as texts. */
export function countSinceWeekStart(
  rows: readonly { occurred_at: string }[],
  timezone: string,
  nowMs = Date.now(),
): number {
  const weekStart = weekStartInZone(nowMs, timezone);
  return rows.filter((row) => row.occurred_at >= weekStart).length;
}
