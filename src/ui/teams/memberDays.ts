import {
  type DayRange,
  groupBy,
  ONE_MINUTE_MS,
  shiftDateKey,
  sumOf,
  TASK_INFERENCE_CONFIG,
  weekStartOf,
} from '@workmosaic/shared';
import type { ActivityItem, TaskRow } from '../timeline/index.ts';

/** A block of a member's day, as the team's store holds it. */
export interface TeamBlock {
  id: string;
  member_user_id: string;
  local_date: string;
  start_ms: number;
  end_ms: number;
  title: string;
  active_minutes: number;
  /** Absent in blocks from older versions. */
  active_seconds?: number | null;
  description?: string | null;
  surfaces?: string[] | null;
  activity?: ActivityItem[] | null;
}

type ActiveTime = Pick<TeamBlock, 'active_minutes' | 'active_seconds'>;

/** A longer pause ends a member's stretch of work. */
export const IDLE_BREAK_MS = TASK_INFERENCE_CONFIG.TIMELINE_IDLE_BREAK_SEC * 1000;

export const toIsoString = (instantMs: number): string => new Date(instantMs).toISOString();

export const memberActiveSeconds = ({ active_seconds, active_minutes }: ActiveTime): number =>
  typeof active_seconds === 'number' ? active_seconds : active_minutes * 60;

/** 45s active, 12m active */
export const activeTimeLabel = ({ active_seconds, active_minutes }: ActiveTime): string =>
  typeof active_seconds === 'number' && active_seconds < 60
    ? `${active_seconds}s active`
    : `${active_minutes}m active`;

/** A member's block as a row that every timeline can draw. An id can occur on two days, so the day is part of it. */
export function adaptTeamBlock(block: TeamBlock): TaskRow {
  const start = toIsoString(block.start_ms);
  return {
    id: `${block.local_date}:${block.id}`,
    user_id: block.member_user_id,
    occurred_at: start,
    title: block.title,
    duration_minutes: block.active_minutes,
    active_seconds: block.active_seconds ?? null,
    inference_window: `[${start},${toIsoString(block.end_ms)})`,
    session_id: null,
    local_date: block.local_date,
    surfaces: block.surfaces ?? [],
    evidence: null,
    description: block.description ?? null,
    activity: block.activity ?? null,
    settled: 1,
  };
}

export const teamBlocksToTaskEvents = (blocks: readonly TeamBlock[]): TaskRow[] => blocks.map(adaptTeamBlock);

export const totalActiveMinutes = (blocks: readonly ActiveTime[]): number =>
  Math.round(sumOf(blocks, (block) => Math.max(0, memberActiveSeconds(block))) / 60);

/** The time at the computer by the clock, short breaks included, added up over the members. */
export function mergedWorkMinutes(blocks: readonly TeamBlock[]): number {
  const active = blocks.filter((block) => memberActiveSeconds(block) > 0);
  let workedMs = 0;
  for (const own of groupBy(active, (block) => block.member_user_id).values()) {
    let untilMs = Number.NEGATIVE_INFINITY;
    for (const { start_ms, end_ms } of own.sort((a, b) => a.start_ms - b.start_ms)) {
      if (start_ms - untilMs > IDLE_BREAK_MS) untilMs = start_ms;
      workedMs += Math.max(0, end_ms - untilMs);
      untilMs = Math.max(untilMs, end_ms);
    }
  }
  return Math.round(workedMs / ONE_MINUTE_MS);
}

/** The active minutes of each member, and how many tasks were more than a glance. */
export function memberMinutesAndTasks(
  blocks: readonly (ActiveTime & Pick<TeamBlock, 'member_user_id'>)[],
): Map<string, { minutes: number; tasks: number }> {
  const active = blocks.filter((block) => memberActiveSeconds(block) > 0);
  return new Map(
    [...groupBy(active, (block) => block.member_user_id)].map(([id, own]) => [
      id,
      {
        minutes: Math.round(sumOf(own, memberActiveSeconds) / 60),
        tasks: own.filter((block) => memberActiveSeconds(block) >= TASK_INFERENCE_CONFIG.GLANCE_SEC).length,
      },
    ]),
  );
}

/** The week of a day with a week on either side, so that one answer serves while the person looks around. */
export function memberViewRange(dayKey: string): DayRange {
  const firstDay = weekStartOf(dayKey);
  return { fromDate: shiftDateKey(firstDay, -7), toDate: shiftDateKey(firstDay, 13) };
}

/** The member list can be searched when it is longer than this. */
export const MEMBER_SEARCH_THRESHOLD = 20;
/** How many members are shown at first, and added each time. */
export const MEMBER_PAGE_SIZE = 100;

/** The same empty lists on every render, so that nothing is derived anew while a range loads. */
export const STABLE_EMPTY_LISTS = Object.freeze({
  blocks: Object.freeze([]) as readonly never[],
  roster: Object.freeze([]) as readonly never[],
  invites: Object.freeze([]) as readonly never[],
});
