import { formatMinutesHM } from '@workmosaic/shared';
import { MONTH_NAMES, MONTH_SHORT_NAMES, WEEKDAY_NAMES, WEEKDAY_SHORT_NAMES } from './calendarNames.ts';
import { hostDateKey, noonOfDate } from './dayKeys.ts';

export { formatMinutesHM };

const UNKNOWN = 'unknown';
const DAY_SECONDS = 86_400;

const systemsForm = new Intl.DateTimeFormat(undefined, { month: 'short', day: 'numeric', hour: 'numeric' });
const systemsOrder = systemsForm.formatToParts(0).map(({ type }) => type);
const isDayFirst = systemsOrder.indexOf('day') < systemsOrder.indexOf('month');

/** "March 4" and "March 4, 2026", or "4 March" and "4 March 2026" where the system writes the day first. */
export function joinDate(month: string, day: number | string, year?: number): string {
  const date = isDayFirst ? `${day} ${month}` : `${month} ${day}`;
  if (year === undefined) return date;
  return isDayFirst ? `${date} ${year}` : `${date}, ${year}`;
}

/** The year of a date, unless it goes without saying: in that of now, or of another date that is shown beside it. */
export function yearToTell(date: Date, beside = new Date()): number | undefined {
  const year = date.getFullYear();
  return year === beside.getFullYear() ? undefined : year;
}

/** Mar 4; in another year Mar 4, 2025 */
export const formatMonthDay = (date: Date, beside?: Date): string =>
  joinDate(MONTH_SHORT_NAMES[date.getMonth()], date.getDate(), yearToTell(date, beside));

/** Mon, Mar 2 */
export const formatDayHeading = (date: Date, beside?: Date): string =>
  `${WEEKDAY_SHORT_NAMES[date.getDay()]}, ${formatMonthDay(date, beside)}`;

/** Monday, March 2 */
export const formatFullDate = (date: Date): string =>
  `${WEEKDAY_NAMES[date.getDay()]}, ${joinDate(MONTH_NAMES[date.getMonth()], date.getDate(), yearToTell(date))}`;

/** Mar 4, of a day key. */
export const formatDateKeyShort = (key: string): string => formatMonthDay(noonOfDate(key));

/** "<1m", "45m", "1h", "1h 1m" */
export const formatElapsed = (seconds: number): string =>
  seconds < 30 ? '<1m' : formatMinutesHM(seconds / 60);

function readInstant(instant: string | null | undefined): Date | undefined {
  const date = new Date(instant ?? '');
  return Number.isNaN(date.getTime()) ? undefined : date;
}

/** Mar 5, of an ISO 8601 instant. */
export function formatShortDate(instant: string | null | undefined): string {
  const date = readInstant(instant);
  return date ? formatMonthDay(date) : UNKNOWN;
}

/** Jan 5, 2026 */
export function formatLongDate(instant: string | null | undefined): string {
  const date = readInstant(instant);
  return date ? joinDate(MONTH_SHORT_NAMES[date.getMonth()], date.getDate(), date.getFullYear()) : UNKNOWN;
}

/** The time alone for today, with the weekday for the last days, the date for what is older. */
export function formatLastSeen(instant: string | null | undefined, nowMs = Date.now()): string {
  const date = readInstant(instant);
  if (!date) return UNKNOWN;
  const clock = formatLocalTime(date);
  if (hostDateKey(date) === hostDateKey(new Date(nowMs))) return clock;
  const isRecent = nowMs - date.getTime() < 6 * DAY_SECONDS * 1000;
  return isRecent ? `${WEEKDAY_SHORT_NAMES[date.getDay()]} ${clock}` : formatMonthDay(date, new Date(nowMs));
}

export function relativeTimeAgo(instant: string | null | undefined, nowMs = Date.now()): string {
  const date = readInstant(instant);
  if (!date) return 'never';
  const seconds = Math.max(0, (nowMs - date.getTime()) / 1000);
  if (seconds < 60) return 'just now';
  if (seconds < 3600) return `${Math.floor(seconds / 60)}m ago`;
  if (seconds < DAY_SECONDS) return `${Math.floor(seconds / 3600)}h ago`;
  return `${Math.floor(seconds / DAY_SECONDS)}d ago`;
}

export const timeAgo = (instant: string | null | undefined): string => relativeTimeAgo(instant);

/** 1.5h, or 42m below an hour. */
export function formatActiveDuration(seconds: number): string {
  return seconds >= 3600 ? `${Math.round(seconds / 360) / 10}h` : `${Math.round(seconds / 60)}m`;
}

const CLOCK_PATTERN = /^(\d{1,2}):(\d{2})$/;

/** "HH:MM" as the system writes times; any other text stays as it is. */
export const formatTimeOfDay = (time: string | null | undefined): string =>
  formatMinuteOfDay(parseClockMinutes(time)) || (time ?? '');

/** The minute of the day of an "HH:MM", -1 for any other text. */
export function parseClockMinutes(time: string | null | undefined): number {
  const match = CLOCK_PATTERN.exec(time ?? '');
  return match ? Number(match[1]) * 60 + Number(match[2]) : -1;
}

// The clock times of a day are few and the system's formatter is slow. UTC keeps it right after a change of zone.
const clockFormat = new Intl.DateTimeFormat('en-US', {
  hour: 'numeric',
  minute: '2-digit',
  hourCycle: systemsForm.resolvedOptions().hourCycle,
  timeZone: 'UTC',
});
const clockTexts = new Map<number, string>();

/** A minute of the day, on the system's clock of 12 or 24 hours; empty for what is none. */
export function formatMinuteOfDay(minute: number): string {
  if (!(minute >= 0)) return '';
  const text = clockTexts.get(minute) ?? clockFormat.format(minute * 60_000).replace('\u202f', ' ');
  clockTexts.set(minute, text);
  return text;
}

/** "9 AM", or "09:00" on a clock of 24 hours. */
export const formatHour = (hour: number): string => formatMinuteOfDay(hour * 60).replace(':00 ', ' ');

/** The hour and minute of an instant, as the system writes times. */
export function formatLocalTime(instant: number | string | Date): string {
  const date = new Date(instant);
  return formatMinuteOfDay(date.getHours() * 60 + date.getMinutes());
}

/** "9:08 – 10:48 AM" of two times of a day; over noon both keep their half of it. */
export function joinTimes(start: string, end: string): string {
  const half = /\s\D+$/.exec(end)?.[0];
  return `${half && start.endsWith(half) ? start.slice(0, -half.length) : start} – ${end}`;
}

export const formatTimeRange = (start: number | Date, end: number | Date): string =>
  joinTimes(formatLocalTime(start), formatLocalTime(end));
