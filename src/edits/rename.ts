import {
  failed,
  groupBy,
  highestBy,
  isNamedByTasks,
  isPoolTitle,
  isReservedName,
  type Outcome,
  shownTitle,
} from '@workmosaic/shared';
import type { AnswerOf, ArgumentsOf } from '../bridge/channels.ts';
import type { TaskEventRow } from '../bridge/storeRows.ts';
import type { CommandRouter } from '../commands/index.ts';
import type { AppWindow } from '../platform/platform.ts';
import {
  type Correction,
  placeOf,
  type TaskEventStore,
  toRunBlock,
  type UserContextStore,
} from '../stats/index.ts';
import type { PipelineHub, RenamedRows } from '../taskInference/index.ts';
import type { Slots } from '../utils/slots.ts';
import { renameGroup } from './dayEdit.ts';
import type { EditRunner } from './editRunner.ts';
import { taskOfGroup, tasksOf } from './groupNames.ts';

/** Whatever follows a new name. */
export interface RenameDeps {
  now: () => number;
  services: Slots<{
    userContextStore: UserContextStore;
    editRunner: EditRunner;
    taskInference: PipelineHub;
    /** Hands out the command router, which tells caches and pages of a changed row. */
    settingsManager: { getCommandRouter(): Pick<CommandRouter, 'noteTaskChanged' | 'noteTaskDeleted'> };
  }>;
  getMainWindow(): Pick<AppWindow, 'push'> | null;
}

/** The stored history of whoever is signed in. */
export interface OwnHistory {
  store: TaskEventStore;
  userId: string;
}

/** Under this name the calendar folds quick switching; no row may bear it. */
const SCATTERED_TITLE = 'Scattered';

/** Gives final rows the person's name for them, also where the work on them goes on. */
export function renameRows(
  deps: RenameDeps,
  { store, userId }: OwnHistory,
  { ids, title }: ArgumentsOf<'tasks:rename'>[0],
): AnswerOf<'tasks:rename'> {
  if (isReservedName(title) || title === SCATTERED_TITLE) return failed('reserved_title');
  const before = store.selectByIds({ userId, ids }).data;
  const result = store.renameRows({ userId, ids, title });
  if (!result.success) return result;
  if (result.changed > 0) {
    const correction = correctionOf(before, title);
    if (correction) deps.services.userContextStore?.noteCorrection(userId, { ...correction, at: deps.now() });
    for (const [day, rows] of groupBy(before, ({ local_date }) => local_date ?? '')) {
      const ofDay = store.selectLocalDateRange({ userId, fromDate: day, toDate: day }).data;
      const renamed = renamedOn(ofDay, rows, title);
      deps.services.editRunner?.followRename(userId, day, renamed);
      deps.services.taskInference?.followRename(day, renamed);
    }
  }
  // Caches and pages never read a final row again by themselves, so they are told.
  const router = deps.services.settingsManager?.getCommandRouter();
  for (const row of store.selectByIds({ userId, ids }).data) router?.noteTaskChanged(row);
  return result;
}

/**
 * Names a stretch, and with it all rows of the task that it is about: what a page shows renamed is renamed. Where the
 * stretch's tasks are shown under their own names, only the one that was renamed gets another.
 */
export function renameStretch(
  deps: RenameDeps,
  { store, userId }: OwnHistory,
  { localDate, index, name, task }: ArgumentsOf<'tasks:renameGroup'>[0],
): Outcome {
  const groups = store.getDayEdit({ userId, localDate })?.groups ?? [];
  const group = groups[index];
  if (!group) return failed('no_group');
  const rows = store.selectByIds({ userId, ids: group.rowIds }).data;
  const tasks = tasksOf(rows.flatMap((row) => toRunBlock(row) ?? []));
  const titles = tasks.map(({ title }) => title);
  const mainTask = taskOfGroup(tasks);
  const renamed = task ?? mainTask ?? group.name;
  const isOneOfSeveral = renamed !== mainTask && titles.includes(renamed) && isNamedByTasks(group, titles);
  if (!isOneOfSeveral) {
    const result = store.setDayEdit({ userId, localDate, groups: renameGroup(groups, index, name) });
    if (!result.success) return result;
  }

  const ofTask = rows.filter(({ title }) => shownTitle(title) === renamed);
  // Another stretch of the day may hold a part of it. Two calls of one name are two tasks.
  const sessions = new Set(ofTask.map(({ session_id }) => session_id));
  const isOfTask = ({ title, session_id }: TaskEventRow) =>
    shownTitle(title) === renamed && (sessions.has(session_id) || isPoolTitle(title));
  const ids = store
    .selectLocalDateRange({ userId, fromDate: localDate, toDate: localDate })
    .data.filter((row) => row.settled !== 0 && isOfTask(row))
    .map(({ id }) => id);
  if (ids.length > 0) renameRows(deps, { store, userId }, { ids, title: name });
  else if (tasks.length > 0) {
    // The profile learns from what the person calls their work.
    const correction = { from: tasks[0].title, to: name, where: null, date: localDate, at: deps.now() };
    deps.services.userContextStore?.noteCorrection(userId, correction);
  }
  deps.getMainWindow()?.push('edits:changed');
  return { success: true };
}

function renamedOn(day: readonly TaskEventRow[], rows: readonly TaskEventRow[], to: string): RenamedRows {
  const ids = new Set(rows.map(({ id }) => id));
  const titles = new Set(rows.map(({ title }) => shownTitle(title)));
  const isPart = day.some(
    ({ id, settled, title }) =>
      settled !== 0 && !ids.has(id) && titles.has(shownTitle(title)) && shownTitle(title) !== to,
  );
  return { rows, to, titles, isPart };
}

/** What the program wrote, what the person wrote in its place, and where the work happened. */
function correctionOf(before: readonly TaskEventRow[], to: string): Omit<Correction, 'at'> | null {
  const renamed = before.find(({ title }) => shownTitle(title) !== to);
  const longest = highestBy(before, ({ active_seconds }) => active_seconds ?? 0);
  if (!renamed || !longest) return null;
  return { from: shownTitle(renamed.title), to, where: placeOf(longest), date: renamed.local_date };
}
