import {
  clockOfZone,
  cutText,
  dayKeyInZone,
  formatMinutesHM,
  markdownCell,
  ONE_DAY_MS,
  ONE_HOUR_MS,
  ONE_MINUTE_MS,
} from '@workmosaic/shared';
import type { Moment } from './sources.ts';

/** Tells less than a minute in seconds, where rounding would make it a whole minute or nothing. */
export function fmtMinutes(minutes: number): string {
  if (minutes > 0 && minutes < 1) return `${Math.max(1, Math.round(minutes * 60))}s`;
  return formatMinutesHM(Math.max(0, minutes));
}

export const fmtSeconds = (seconds: number) => fmtMinutes(seconds / 60);

export function fmtAgo(instant: string | null, nowMs: number): string {
  const ageMs = nowMs - Date.parse(instant ?? '');
  if (Number.isNaN(ageMs)) return 'never';
  if (ageMs < ONE_MINUTE_MS) return 'just now';
  if (ageMs < ONE_HOUR_MS) return `${Math.floor(ageMs / ONE_MINUTE_MS)}m ago`;
  return ageMs < ONE_DAY_MS
    ? `${Math.floor(ageMs / ONE_HOUR_MS)}h ago`
    : `${Math.floor(ageMs / ONE_DAY_MS)}d ago`;
}

/** As in "9:05 AM". */
export const fmtTime = (ms: number, tz: string) => clockOfZone(tz).time12(ms);

let monthDays: Intl.DateTimeFormat | undefined;

/** As in "Jan 5". */
export function fmtMonthDay(ms: number, tz: string): string {
  monthDays ??= new Intl.DateTimeFormat('en-US', { month: 'short', day: 'numeric', timeZone: 'UTC' });
  return monthDays.format(Date.parse(dayKeyInZone(ms, tz)));
}

export const shortened = (text: string, cap: number) =>
  text.length > cap ? `${cutText(text, cap).trim()}...` : text;

const tableRow = (cells: readonly (string | number)[]) =>
  `| ${cells.map((cell) => markdownCell(String(cell))).join(' | ')} |`;

export function tableLines(heads: readonly string[], rows: readonly (string | number)[][]): string[] {
  return [tableRow(heads), `|${'---|'.repeat(heads.length)}`, ...rows.map(tableRow)];
}

let weekdays: Intl.DateTimeFormat | undefined;

/** The last line of every document: a model has no other way to know the day. */
export function todayLine({ today, tz }: Moment): string {
  weekdays ??= new Intl.DateTimeFormat('en-US', { weekday: 'long', timeZone: 'UTC' });
  return `Today is ${weekdays.format(Date.parse(today))}, ${today} (${tz}).`;
}

/** Joins texts with an empty line between them. A list gives one text of several lines; empty ones are left out. */
export function paragraphs(...texts: readonly (string | readonly string[] | false | null)[]): string {
  return texts
    .map((text) => (Array.isArray(text) ? text.join('\n') : text))
    .filter(Boolean)
    .join('\n\n');
}
