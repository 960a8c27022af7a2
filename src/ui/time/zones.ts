import { dayKeyInZone, dayStartInZone, wallClockInZone, weekStartOf } from '@workmosaic/shared';
import { formatMinuteOfDay } from './formats.ts';

/** A month of a year; `month` counts from 0. */
export interface YearMonth {
  year: number;
  month: number;
}

/** The instant, in ISO 8601, at which the instant's week begins in the zone. */
export function weekStartInZone(instant: number | Date, timezone: string): string {
  const firstDay = weekStartOf(dayKeyInZone(Number(instant), timezone));
  return new Date(dayStartInZone(Date.parse(firstDay), timezone)).toISOString();
}

/** The instant, in ISO 8601, at which a month begins in the zone; month 12 is the next January. */
export function monthStartInZone(year: number, month: number, timezone: string): string {
  return new Date(dayStartInZone(Date.UTC(year, month, 1), timezone)).toISOString();
}

export function monthRangeInZone({ year, month }: YearMonth, timezone: string): { from: string; to: string } {
  return {
    from: monthStartInZone(year, month, timezone),
    to: monthStartInZone(year, month + 1, timezone),
  };
}

/** The day key of an ISO 8601 instant in the zone, or nothing when it can't be read. */
export function localDateInZone(instant: string | null | undefined, timezone: string): string | undefined {
  const instantMs = Date.parse(instant ?? '');
  return Number.isNaN(instantMs) ? undefined : dayKeyInZone(instantMs, timezone);
}

/** 9:05 AM, as a clock in the zone shows it. */
export function formatTimeInZone(instantMs: number, timezone: string): string {
  const wallClock = wallClockInZone(instantMs, timezone);
  return formatMinuteOfDay(wallClock.getUTCHours() * 60 + wallClock.getUTCMinutes());
}

/** What the zone is called at this moment, such as PST or GMT+2; its id when it has no such name. */
export function timeZoneShortName(timezone: string): string {
  try {
    const parts = new Intl.DateTimeFormat('en-US', {
      timeZone: timezone,
      timeZoneName: 'short',
    }).formatToParts();
    return parts.find(({ type }) => type === 'timeZoneName')?.value || timezone;
  } catch {
    return timezone;
  }
}
