import { isRecord } from '@workmosaic/shared';

const COUNTERS = ['today_blocked_count', 'weekly_blocked_count', 'lifetime_blocked_count'];

/**
 * Whether settings can be sent to an extension. First corrects values in the payload that an extension can't read, so
 * never pass it the live settings.
 */
export function validateSettings(payload: unknown): payload is Record<string, unknown> {
  if (!isRecord(payload)) return false;
  if (!['schedule', 'blocker_mode', 'no_scan_list'].some((key) => key in payload)) return false;

  const schedule = payload.schedule ?? null;
  if (schedule !== null) {
    if (typeof schedule !== 'object') return false;
    if (!isUsableSchedule(schedule)) delete payload.schedule;
  }
  if (payload.blocker_mode && !['strict', 'friendly'].includes(payload.blocker_mode as string)) {
    payload.blocker_mode = 'strict';
  }
  if (payload.no_scan_list && !Array.isArray(payload.no_scan_list)) return false;
  for (const key of COUNTERS) {
    if (key in payload && typeof payload[key] !== 'number') {
      payload[key] = Number.parseInt(String(payload[key]), 10) || 0;
    }
  }
  return true;
}

function isUsableSchedule(schedule: object): boolean {
  const { days, startTime, endTime } = schedule as Record<string, unknown>;
  const hasDays = Array.isArray(days) && days.length > 0;
  return hasDays && typeof startTime === 'number' && typeof endTime === 'number';
}
