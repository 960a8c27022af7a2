import { rowEndMs, TASK_INFERENCE_CONFIG } from '@workmosaic/shared';
import type { UnnamedVisit } from '../../bridge/channels/timeline.ts';
import type { AnswerOf } from '../../bridge/channels.ts';
import type { TaskRow } from './taskRow.ts';

const BREAK_MS = TASK_INFERENCE_CONFIG.TIMELINE_IDLE_BREAK_SEC * 1000;

/** The whole minute, since the epoch, at which a row's credited time ends. */
export function taskEntryEndMinute(row: TaskRow): number {
  return Math.floor(Date.parse(row.occurred_at) / 60_000 + (row.duration_minutes ?? 0));
}

/** Whether a live row still says the same, so that its drawing can stay. */
export function sameTaskEntry(a: TaskRow | null | undefined, b: TaskRow | null | undefined): boolean {
  if (a === b) return true;
  return !!a && !!b && a.id === b.id && taskEntryEndMinute(a) === taskEntryEndMinute(b);
}

/** The current work: a task, or a visit that has no name yet. */
export interface CurrentWork {
  live: TaskRow | null;
  unnamed: UnnamedVisit | null;
  /** What was done before and has no name yet either. */
  waiting: readonly UnnamedVisit[];
}

export const NO_WORK: CurrentWork = { live: null, unnamed: null, waiting: [] };

/**
 * The last task is over once the person is on something new, and after a break. The background process keeps it longer,
 * in case that the new turns out to belong to it.
 */
export function currentWork(
  { liveBlock, unnamedVisit, waitingWork }: AnswerOf<'tasks:getLive'>,
  nowMs: number,
): CurrentWork {
  const live = liveBlock as TaskRow | null;
  const isOver = live !== null && nowMs - (rowEndMs(live) ?? nowMs) >= BREAK_MS;
  return { live: unnamedVisit || isOver ? null : live, unnamed: unnamedVisit, waiting: waitingWork };
}

/** The known work if the next says the same, so that nothing is drawn anew. */
export function keepSameWork(known: CurrentWork, next: CurrentWork): CurrentWork {
  const live = sameTaskEntry(known.live, next.live) ? known.live : next.live;
  const unnamed = isSameVisit(known.unnamed, next.unnamed) ? known.unnamed : next.unnamed;
  const isSameWaiting =
    known.waiting.length === next.waiting.length &&
    known.waiting.every((visit, index) => isSameVisit(visit, next.waiting[index]));
  const waiting = isSameWaiting ? known.waiting : next.waiting;
  return live === known.live && unnamed === known.unnamed && isSameWaiting
    ? known
    : { live, unnamed, waiting };
}

/** Work without a name, as the row that it has until then. */
export const rowOfVisit = (visit: UnnamedVisit, is_live: boolean): TaskRow => ({
  id: `unnamed ${visit.start_ms}`,
  user_id: visit.user_id,
  title: visit.title,
  occurred_at: new Date(visit.start_ms).toISOString(),
  inference_window: `[${new Date(visit.start_ms).toISOString()},${new Date(visit.end_ms).toISOString()})`,
  duration_minutes: Math.round((visit.end_ms - visit.start_ms) / 60_000),
  active_seconds: visit.active_seconds,
  surfaces: [visit.surface],
  session_id: null,
  local_date: visit.local_date,
  evidence: null,
  settled: 0,
  description: null,
  activity: null,
  is_live,
});

const isSameVisit = (a: UnnamedVisit | null, b: UnnamedVisit | null) =>
  a?.title === b?.title && a?.surface === b?.surface && a?.active_seconds === b?.active_seconds;
