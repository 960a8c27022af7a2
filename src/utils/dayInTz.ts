import { dayKeyInZone, hostTimezone, isTimeZone, shiftDateKey } from '@workmosaic/shared';

/** The key (YYYY-MM-DD) of the day that a wall clock in the zone shows; without a zone, in the host's. */
export function formatDayInTz(date: Date, tz?: string | null): string {
  return dayKeyInZone(date.getTime(), tz || resolveTimezone());
}

/** The person's zone: the one in the settings if it can be reckoned in, else the host's. */
export function resolveTimezone(settings?: { timezone?: unknown } | null): string {
  const stored = settings?.timezone;
  return isTimeZone(stored) ? stored : hostTimezone();
}

/**
 * The calendar day before, or null when `day` is no day key. Pure date arithmetic: 24 hours before an instant
 * can be two days back when a clock change shortens the day.
 */
export function previousDayKey(day: unknown): string | null {
  if (typeof day !== 'string' || !/^\d{4}-\d{2}-\d{2}$/.test(day)) return null;
  return Number.isNaN(Date.parse(day)) ? null : shiftDateKey(day, -1);
}
