const DEFAULT_TIME = '08:00';
const NOON_MINUTES = 12 * 60;

/** The send time of the daily e-mail as "HH:MM": a valid morning time as it was set, else eight o'clock. */
export function dailyEmailTime(setting: unknown): string {
  const minute = parseHM(setting);
  return minute >= 0 && minute < NOON_MINUTES ? String(setting).padStart(5, '0') : DEFAULT_TIME;
}

/** The minute of the day of "7:30" or "19:05"; -1 for anything else. */
export function parseHM(time: unknown): number {
  const match = typeof time === 'string' ? /^([01]?\d|2[0-3]):([0-5]\d)$/.exec(time) : null;
  return match ? Number(match[1]) * 60 + Number(match[2]) : -1;
}
