const DEFAULT_TIME = '08:00';
const NOON_MINUTES = 12 * 60;

/** The send time of the daily e-mail as "HH:MM": a valid morning time as it was set, else eight o'clock. */
export function dailyEmailTime(setting: unknown): string {
  const match = typeof setting === 'string' ? /^(\d{1,2}):(\d{2})$/.exec(setting) : null;
  if (!match) return DEFAULT_TIME;
  const [, hours, minutes] = match;
  const isMorning = Number(minutes) < 60 && Number(hours) * 60 + Number(minutes) < NOON_MINUTES;
  return isMorning ? `${hours.padStart(2, '0')}:${minutes}` : DEFAULT_TIME;
}
