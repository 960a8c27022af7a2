const WEEKDAYS = ['Sun', 'Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat'];

/**
 * Whether a focus schedule covers `now`, by the host's clock and zone. The weekday is today's even for the part
 * of an overnight window that lies after midnight. Anything that is no schedule covers nothing.
 */
export function isScheduleActiveNow(schedule: unknown, now: Date = new Date()): boolean {
  if (typeof schedule !== 'object' || schedule === null) return false;
  const { startTime, endTime, days } = schedule as Record<string, unknown>;
  if (typeof startTime !== 'number' || typeof endTime !== 'number' || !Array.isArray(days)) return false;
  if (!days.includes(WEEKDAYS[now.getDay()])) return false;

  const minute = now.getHours() * 60 + now.getMinutes();
  if (startTime === endTime) return true;
  if (startTime < endTime) return startTime <= minute && minute <= endTime;
  return minute >= startTime || minute <= endTime;
}
