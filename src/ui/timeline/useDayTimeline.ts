import { useMemo } from 'react';
import { useLandedTasks } from '../state/index.ts';
import { hostDateKey, noonOfDate } from '../time/index.ts';
import { runsDaySignature } from './daySignature.ts';
import { liveWindow, withLiveTask } from './liveTask.ts';
import { rowsOfDays, type TaskRow } from './taskRow.ts';
import { useLiveTask } from './useLiveTask.ts';
import { visibleDayKeys } from './visibleDays.ts';

export interface DayTimeline {
  /** The stored rows, of every day. */
  landed: readonly TaskRow[];
  live: TaskRow | null;
  /** The days that are shown. */
  visible: readonly string[];
  /** The stored rows of the visible days, and the live row. */
  tasks: readonly TaskRow[];
  dayKey: string;
  dayStartMs: number;
  /** Changes with the day's stored rows. Empty in a week, where the live row's bounds are absent too. */
  daySig: string;
  liveStartMs?: number;
  liveEndMs?: number;
}

/** What the timeline of a day, or of its week, is drawn from. */
export function useDayTimeline(date: Date, extent: 'day' | 'week'): DayTimeline {
  const landed = useLandedTasks();
  const live = useLiveTask();
  const dayKey = hostDateKey(date);
  const withSignature = extent === 'day';
  const visible = useMemo(() => visibleDayKeys(extent, noonOfDate(dayKey)), [extent, dayKey]);
  const shown = useMemo(() => rowsOfDays(landed, visible), [landed, visible]);
  const tasks = useMemo(() => withLiveTask(shown, live), [shown, live]);
  const daySig = useMemo(
    () => (withSignature ? runsDaySignature(shown, dayKey) : ''),
    [shown, dayKey, withSignature],
  );
  return useMemo(() => {
    const isLiveDay = withSignature && live?.local_date === dayKey;
    const window = isLiveDay ? liveWindow(live) : undefined;
    const dayStartMs = noonOfDate(dayKey).setHours(0, 0, 0, 0);
    return {
      landed,
      live,
      visible,
      tasks,
      dayKey,
      dayStartMs,
      daySig,
      liveStartMs: window?.startMs,
      liveEndMs: window?.endMs,
    };
  }, [landed, live, visible, tasks, dayKey, daySig, withSignature]);
}
