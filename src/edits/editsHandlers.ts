import { failed, type Outcome, oneLine, rankedTotals } from '@workmosaic/shared';
import { z } from 'zod';
import type { ArgumentsOf } from '../bridge/channels.ts';
import { registerHandlers } from '../bridge/handlers.ts';
import type { AppWindow, ChannelRegistry } from '../platform/platform.ts';
import { type Account, signedInUser, type TaskEventStore, type UserContextStore } from '../stats/index.ts';
import { renameGroup } from './dayEdit.ts';
import type { EditRunner } from './editRunner.ts';
import { NAME_MAX } from './groupNames.ts';

export interface EditsHandlerDeps {
  now: () => number;
  getTaskEventStore(): Pick<TaskEventStore, 'getDayEdit' | 'setDayEdit' | 'selectByIds'> | null;
  getAuthManager(): Pick<Account, 'getSession'> | null;
  getUserContextStore(): Pick<UserContextStore, 'noteCorrection'> | null;
  getMainWindow(): Pick<AppWindow, 'isDestroyed' | 'push'> | null;
  getEditRunner(): Pick<EditRunner, 'run'> | null;
}

const Rename = z.object({
  localDate: z.iso.date(),
  index: z.int(),
  name: z.string().overwrite(oneLine).min(1).max(NAME_MAX),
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

function rename(
  deps: EditsHandlerDeps,
  { localDate, index, name }: ArgumentsOf<'tasks:renameGroup'>[0],
): Outcome {
  const store = deps.getTaskEventStore();
  const userId = signedInUser(deps.getAuthManager())?.id;
  if (!store || !userId) return failed('unavailable');
  const groups = store.getDayEdit({ userId, localDate })?.groups ?? [];
  if (!groups[index]) return failed('no_group');
  const { success, error } = store.setDayEdit({
    userId,
    localDate,
    groups: renameGroup(groups, index, name),
  });
  if (!success) return failed(error || 'write_failed');

  // The profile learns from what the person calls their work.
  const [longest] = rankedTotals(
    store.selectByIds({ userId, ids: groups[index].rowIds }).data,
    (row) => row.title,
    (row) => row.active_seconds ?? 0,
  );
  if (longest && longest[0] !== name) {
    const correction = { from: longest[0], to: name, where: null, date: localDate, at: deps.now() };
    deps.getUserContextStore()?.noteCorrection(userId, correction);
  }
  const window = deps.getMainWindow();
  if (window?.isDestroyed() === false) window.push('edits:changed');
  return { success: true };
}
