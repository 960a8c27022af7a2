import { dayKeyInZone, shiftDateKey } from '@workmosaic/shared';
import { MONTH_NAMES } from './calendarNames.ts';
import { noonOfDate } from './dayKeys.ts';
import { joinDate, yearToTell } from './formats.ts';

/** "Today · March 4", "Yesterday · March 3", "February 20", "December 31, 2025" */
export function formatDayTitle(localDate: string, timezone: string, nowMs = Date.now()): string {
  const [year, month, day] = localDate.split('-').map(Number);
  if (!year || !month || !day) return localDate;
  const date = joinDate(MONTH_NAMES[month - 1], day, yearToTell(noonOfDate(localDate), new Date(nowMs)));
  const today = dayKeyInZone(nowMs, timezone);
  if (localDate === today) return `Today · ${date}`;
  if (localDate === shiftDateKey(today, -1)) return `Yesterday · ${date}`;
  return date;
}
