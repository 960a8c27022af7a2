import { useMemo } from 'react';
import { useLandedTasks } from '../state/index.ts';
import { hostDateKey, noonOfDate } from '../time/index.ts';
import { runsDaySignature } from './daySignature.ts';
import { liveWindow, withLiveTask } from './liveTask.ts';
import type { TaskRow } from './taskRow.ts';
import { useLiveTask } from './useLiveTask.ts';

export interface DayTimeline {
  /** The stored rows, of every day. */
  landed: readonly TaskRow[];
  live: TaskRow | null;
  /** The stored rows with the live one. */
  tasks: readonly TaskRow[];
  dayKey: string;
  dayStartMs: number;
  /** Empty unless asked for, as are the bounds of a live row of this day. */
  daySig: string;
  liveStartMs?: number;
  liveEndMs?: number;
}

/** What the timeline of a day is drawn from. */
export function useDayTimeline(date: Date, withSignature = false): DayTimeline {
  const landed = useLandedTasks();
  const live = useLiveTask();
  const dayKey = hostDateKey(date);
  const tasks = useMemo(() => withLiveTask(landed, live), [landed, live]);
  const daySig = useMemo(
    () => (withSignature ? runsDaySignature(landed, dayKey) : ''),
    [landed, dayKey, withSignature],
  );
  return useMemo(() => {
    const isLiveDay = withSignature && live?.local_date === dayKey;
    const window = isLiveDay ? liveWindow(live) : undefined;
    const dayStartMs = noonOfDate(dayKey).setHours(0, 0, 0, 0);
    return {
      landed,
      live,
      tasks,
      dayKey,
      dayStartMs,
      daySig,
      liveStartMs: window?.startMs,
      liveEndMs: window?.endMs,
    };
  }, [landed, live, tasks, dayKey, daySig, withSignature]);
}
