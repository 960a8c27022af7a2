/** Times, lengths and days in English, the same on every computer: for pages, documents and the backend alike. */
import { formatCount } from '../pluralize.ts';
import { ONE_DAY_MS, ONE_MINUTE_MS } from './durations.ts';
import { zoneOffsetMinutes } from './zonedTime.ts';

const MINUTES_A_DAY = 1440;

/** 9:05 AM */
export function formatClock(hour: number, minute: number): string {
  return `${hour % 12 || 12}:${String(minute).padStart(2, '0')} ${hour < 12 ? 'AM' : 'PM'}`;
}

/** 45m, 2h, 1h 1m */
export function formatMinutesHM(minutes: number): string {
  const whole = Math.round(minutes);
  const [hours, rest] = [Math.floor(whole / 60), whole % 60];
  if (hours === 0) return `${rest}m`;
  return rest === 0 ? `${formatCount(hours)}h` : `${formatCount(hours)}h ${rest}m`;
}

export interface ZoneClock {
  minuteOfDay(instantMs: number): number;
  /** 9:05 AM */
  time12(instantMs: number): string;
  /** 09:05 */
  time24(instantMs: number): string;
}

/** Reads many instants in one zone. Asking the system is slow, so it is asked anew only on a day of a clock change. */
export function clockOfZone(timeZone: string): ZoneClock {
  const offsetsAtMidnight = new Map<number, number>();
  const offsetOfDay = (day: number) => {
    const offset = offsetsAtMidnight.get(day) ?? zoneOffsetMinutes(day * ONE_DAY_MS, timeZone);
    offsetsAtMidnight.set(day, offset);
    return offset;
  };
  const minuteOfDay = (instantMs: number) => {
    const day = Math.floor(instantMs / ONE_DAY_MS);
    const minute = Math.floor(instantMs / ONE_MINUTE_MS);
    const isSteady = offsetOfDay(day) === offsetOfDay(day + 1);
    const offset = isSteady ? offsetOfDay(day) : zoneOffsetMinutes(minute * ONE_MINUTE_MS, timeZone);
    return (((minute + offset) % MINUTES_A_DAY) + MINUTES_A_DAY) % MINUTES_A_DAY;
  };
  const twoDigits = (value: number) => String(value).padStart(2, '0');
  return {
    minuteOfDay,
    time12(instantMs) {
      const minute = minuteOfDay(instantMs);
      return formatClock(Math.floor(minute / 60), minute % 60);
    },
    time24(instantMs) {
      const minute = minuteOfDay(instantMs);
      return `${twoDigits(Math.floor(minute / 60))}:${twoDigits(minute % 60)}`;
    },
  };
}

let dayNames: Intl.DateTimeFormat | undefined;

/** Monday, July 6, 2026: the date of the key itself, whatever the zone. */
export function formatFullDay(dayKey: string): string {
  dayNames ??= new Intl.DateTimeFormat('en-US', { dateStyle: 'full', timeZone: 'UTC' });
  return dayNames.format(Date.parse(dayKey));
}

/** Monday, July 6 */
export function formatDayWithoutYear(dayKey: string): string {
  return formatFullDay(dayKey).replace(/, \d+$/, '');
}
