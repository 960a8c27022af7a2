import { isScheduleActiveNow, type Schedule } from '@workmosaic/shared';
import { useCallback, useMemo } from 'react';
import { useMinuteClock } from '../useMinuteClock.ts';
import { requireBridge, type SettingsCopy } from './useSettingsCopy.ts';

const DAYS = ['Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat', 'Sun'];
const DAY_MINUTES = 1440;

/** The schedule, or null for anything that is none. Times are taken as they stand. */
export function sanitizeSchedule(value: unknown): Schedule | null {
  if (typeof value !== 'object' || value === null) return null;
  const { startTime, endTime, days } = value as Partial<Schedule>;
  if (typeof startTime !== 'number' || typeof endTime !== 'number') return null;
  if (!Array.isArray(days) || days.length === 0 || !days.every((day) => DAYS.includes(day))) return null;
  return { startTime, endTime, days };
}

export function useSchedules({ settings, isLoading, take }: SettingsCopy) {
  const schedule = useMemo(() => sanitizeSchedule(settings.schedule), [settings.schedule]);
  const scheduleEnabled = settings.schedule_enabled === true;
  // Has the schedule looked at again.
  useMinuteClock();

  const setSchedule = useCallback(async (next: Schedule) => {
    const api = requireBridge('Schedule API not available');
    if (!next.days?.length) throw new Error('At least one day must be selected');
    if (next.startTime < 0 || next.startTime >= DAY_MINUTES) throw new Error('Invalid start time');
    if (next.endTime < 0 || next.endTime > DAY_MINUTES) throw new Error('Invalid end time');
    await api.setSchedule(next);
  }, []);

  const toggleScheduleEnabled = useCallback(async () => {
    const api = requireBridge('Schedule toggle API not available');
    take({ schedule_enabled: Boolean(await api.toggleSchedule()) });
  }, [take]);

  const isActive = !scheduleEnabled || !schedule || isScheduleActiveNow(schedule, new Date());

  return useMemo(
    () => ({
      schedule,
      scheduleEnabled,
      isLoading,
      isActive,
      setSchedule,
      toggleScheduleEnabled,
    }),
    [schedule, scheduleEnabled, isLoading, isActive, setSchedule, toggleScheduleEnabled],
  );
}
