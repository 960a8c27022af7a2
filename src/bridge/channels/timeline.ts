import type { DayRange, Outcome } from '@workmosaic/shared';
import type { StretchGroup, TaskEventRow } from '../storeRows.ts';

export interface TrackingState {
  /** The engine is stopped or being stopped. */
  stopped: boolean;
  /** Epoch milliseconds; null while no pause holds, and during one whose end can't be read. */
  paused_until: number | null;
}

/** Today's last block while the person still works on it, under the id that its row will have. */
export interface LiveRow
  extends Omit<TaskEventRow, 'settled' | 'description' | 'activity' | 'session_id' | 'surfaces'> {
  session_id: string;
  surfaces: string[];
  is_live: true;
  /** What they do now, where the block mixes several tasks. */
  current_task: string;
}

/** Work that has no name yet. */
export interface UnnamedVisit {
  user_id: string;
  /** The window's title or, without one, the application's name. */
  title: string;
  /** In the form in which rows list their surfaces. */
  surface: string;
  active_seconds: number;
  /** Epoch milliseconds, as `end_ms`. Once it has a name, its row begins at the same moment. */
  start_ms: number;
  end_ms: number;
  local_date: string;
}

export interface WorkNow {
  /** With an unnamed visit, it is what the person did before. */
  liveBlock: LiveRow | null;
  /** The visit that is going on, if it has no name. */
  unnamedVisit: UnnamedVisit | null;
  /** What was done before it and waits for its name, as it does as long as there is no connection. */
  waitingWork: readonly UnnamedVisit[];
}

/** Rows of a day that belong together, named after the task that dominates them. */
export interface DayRun {
  name: string;
  dominant: string;
  /** Epoch milliseconds, as `endMs`. */
  startMs: number;
  endMs: number;
  activeMin: number;
  rowIds: string[];
}

/** Runs and named stretches by local day; a day that can't be grouped is left out. */
export interface RunsForRange {
  days: Record<string, DayRun[]>;
  edits: Record<string, StretchGroup[]>;
  /** Runs of so much active time are stretches of the day. */
  bandMinActiveSec: number;
}

/** A visit without what was captured on it. */
export interface SpanView {
  span_id: string;
  surface_type: 'web' | 'app';
  surface_identity: string;
  app: string;
  /** Epoch milliseconds, as `last_active_at`. */
  first_opened_at: number;
  last_active_at: number;
  active_seconds: number;
  media_active_seconds: number;
  /** The task session that the visit was given to. */
  session_id: string | null;
}

/** The active time of a local day, and the visits that it was spent on. */
export interface DayVisits {
  /** That of the day's rows, and of what waits for its row still. */
  activeSeconds: number;
  spans: SpanView[];
}

/** Requests about the timeline, its spans, the pause of tracking and the work context. */
export interface TimelineChannels {
  'tracking:getState': () => TrackingState;
  /** One of "15m", "1h", "2h" and "rest_of_day". */
  'tracking:pause': (preset: string) => TrackingState;
  'tracking:resume': () => TrackingState;
  /** The person's visits in a stretch of time, in epoch milliseconds, with the one that is going on. */
  'spans:getForBlock': (window: { from: number; to: number; userId?: string }) => { spans: SpanView[] };
  /** A row counts on its own day, and so do the visits that it was made of, on whatever day they took place. */
  'spans:getForDay': (localDate: string) => DayVisits;
  'tasks:getLive': () => WorkNow;
  'tasks:rename': (edit: { ids: readonly string[]; title: string }) => Outcome<{ changed: number }>;
  /**
   * `index` is the stretch's place in its day, from 0, and `task` the one that takes the name where the stretch has
   * several.
   */
  'tasks:renameGroup': (edit: { localDate: string; index: number; name: string; task?: string }) => Outcome;
  'tasks:delete': (edit: { ids: readonly string[] }) => Outcome<{ changed: number }>;
  'tasks:runsForRange': (range: DayRange) => RunsForRange;
  'taskContext:get': () => { context: string };
  'taskContext:set': (text: string) => { success: true } | { success: false; error: string };
}
