import { failed, isNamedByTasks, isPoolTitle, type Outcome, oneLine, shownTitle } from '@workmosaic/shared';
import { z } from 'zod';
import type { ArgumentsOf } from '../bridge/channels.ts';
import { registerHandlers } from '../bridge/handlers.ts';
import type { TaskEventRow } from '../bridge/storeRows.ts';
import type { AppWindow, ChannelRegistry } from '../platform/platform.ts';
import {
  type RenameDeps,
  renameRows,
  signedInUser,
  type TaskEventStore,
  toRunBlock,
} from '../stats/index.ts';
import { renameGroup } from './dayEdit.ts';
import type { EditRunner } from './editRunner.ts';
import { NAME_MAX, taskOfGroup, tasksOf } from './groupNames.ts';

export interface EditsHandlerDeps extends RenameDeps {
  getTaskEventStore():
    | (Pick<TaskEventStore, 'getDayEdit' | 'setDayEdit'> & ReturnType<RenameDeps['getTaskEventStore']>)
    | null;
  getMainWindow(): Pick<AppWindow, 'push'> | null;
  getEditRunner(): Pick<EditRunner, 'run' | 'followRename'> | null;
}

const Rename = z.object({
  localDate: z.iso.date(),
  index: z.int(),
  name: z.string().overwrite(oneLine).min(1).max(NAME_MAX),
  task: z.string().optional(),
});

export function registerEditsHandlers(registry: ChannelRegistry, deps: EditsHandlerDeps) {
  return registerHandlers<'tasks:renameGroup' | 'edits:runNow', unknown>(registry, {
    'tasks:renameGroup': {
      args: [Rename],
      refuse: ({ field }) => failed(field === 'name' ? 'bad_name' : 'bad_args'),
      handle: (_sender, edit) => {
        try {
          return rename(deps, edit);
        } catch (error) {
          return failed(error);
        }
      },
    },
    'edits:runNow': () => {
      const [runner, user] = [deps.getEditRunner(), signedInUser(deps.getAuthManager())];
      return runner && user ? runner.run(user.id) : { ran: false, reason: 'unavailable' };
    },
  });
}

/**
 * Names a stretch, and with it all rows of the task that it is about: what a page shows renamed is renamed. Where the
 * stretch's tasks are shown under their own names, only the one that was renamed gets another.
 */
function rename(
  deps: EditsHandlerDeps,
  { localDate, index, name, task }: ArgumentsOf<'tasks:renameGroup'>[0],
): Outcome {
  const store = deps.getTaskEventStore();
  const userId = signedInUser(deps.getAuthManager())?.id;
  if (!store || !userId) return failed('unavailable');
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
    const named = renameGroup(groups, index, name);
    const { success, error } = store.setDayEdit({ userId, localDate, groups: named });
    if (!success) return failed(error || 'write_failed');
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
  if (ids.length > 0) renameRows(deps, { ids, title: name });
  else if (tasks.length > 0) {
    // The profile learns from what the person calls their work.
    const correction = { from: tasks[0].title, to: name, where: null, date: localDate, at: deps.now() };
    deps.getUserContextStore()?.noteCorrection(userId, correction);
  }
  deps.getMainWindow()?.push('edits:changed');
  return { success: true };
}
