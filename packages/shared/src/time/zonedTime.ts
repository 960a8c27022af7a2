import { ONE_MINUTE_MS } from './durations.ts';

const formatters = new Map<string, Intl.DateTimeFormat>();

/** Making a formatter costs a hundred times what using one does, and timelines ask for days per row. */
function formatterOf(timeZone: string): Intl.DateTimeFormat {
  let formatter = formatters.get(timeZone);
  if (formatter === undefined) {
    formatter = new Intl.DateTimeFormat('en-US', {
      timeZone: timeZone || undefined,
      calendar: 'gregory',
      numberingSystem: 'latn',
      hourCycle: 'h23',
      year: 'numeric',
      month: 'numeric',
      day: 'numeric',
      hour: 'numeric',
      minute: 'numeric',
      second: 'numeric',
    });
    formatters.set(timeZone, formatter);
  }
  return formatter;
}

/** Whether this system knows a time zone of that name. */
export function isTimeZone(name: unknown): name is string {
  try {
    return typeof name === 'string' && name !== '' && Boolean(formatterOf(name));
  } catch {
    return false;
  }
}

/** The computer's time zone, or null where it names none that can be reckoned in: Windows can answer "Etc/Unknown". */
export function namedHostTimezone(): string | null {
  const { timeZone } = Intl.DateTimeFormat().resolvedOptions();
  return isTimeZone(timeZone) ? timeZone : null;
}

/** The computer's time zone, or "UTC" where it names none. */
export const hostTimezone = (): string => namedHostTimezone() ?? 'UTC';

/**
 * What a wall clock in the zone shows at an instant, as the UTC instant with the same fields: read it with
 * `getUTCHours` and the like. An empty zone is the host's; an unknown one, or an invalid instant, is a
 * `RangeError`.
 */
export function wallClockInZone(instantMs: number, timeZone: string): Date {
  const fields: Record<string, number> = {};
  for (const { type, value } of formatterOf(timeZone).formatToParts(instantMs)) fields[type] = Number(value);
  const { year, month, day, hour, minute, second } = fields;
  return new Date(Date.UTC(year, month - 1, day, hour % 24, minute, second));
}

/** The zone's offset from UTC at an instant, positive east of UTC. */
export function zoneOffsetMinutes(instant: number | Date, timeZone: string): number {
  const instantMs = Number(instant);
  return Math.round((wallClockInZone(instantMs, timeZone).getTime() - instantMs) / ONE_MINUTE_MS);
}

/** The day key (YYYY-MM-DD) that a wall clock in the zone shows at an instant. */
export function dayKeyInZone(instantMs: number, timeZone: string): string {
  return wallClockInZone(instantMs, timeZone).toISOString().slice(0, 10);
}

/**
 * The instant at which a calendar day begins in the zone; the day is given as its UTC midnight. Where the clock
 * skips midnight, the day begins at the moment of the change.
 */
export function dayStartInZone(utcMidnightMs: number, timeZone: string): number {
  const startFor = (offsetReadAtMs: number) =>
    utcMidnightMs - zoneOffsetMinutes(offsetReadAtMs, timeZone) * ONE_MINUTE_MS;
  const estimateMs = startFor(utcMidnightMs);
  const startMs = startFor(estimateMs);
  return startFor(startMs) === startMs ? startMs : Math.max(estimateMs, startMs);
}
