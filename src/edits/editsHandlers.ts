import { failed, type Outcome, oneLine } from '@workmosaic/shared';
import { z } from 'zod';
import { registerHandlers } from '../bridge/handlers.ts';
import type { ChannelRegistry } from '../platform/platform.ts';
import { type Account, signedInUser, type TaskEventStore } from '../stats/index.ts';
import type { Slots } from '../utils/slots.ts';
import { NAME_MAX } from './groupNames.ts';
import { type OwnHistory, type RenameDeps, renameRows, renameStretch } from './rename.ts';

export type EditsHandlerDeps = RenameDeps & {
  services: Slots<{ taskEventStore: TaskEventStore; authManager: Pick<Account, 'getSession'> }>;
};

type EditsChannel = 'tasks:rename' | 'tasks:renameGroup' | 'tasks:delete' | 'edits:runNow';

const MAX_EDITED_ROWS = 200;
const MAX_TITLE_CHARS = 200;

const nameUpTo = (length: number) => z.string().overwrite(oneLine).min(1).max(length);
const Rows = z.object({ ids: z.array(z.string()).min(1).max(MAX_EDITED_ROWS) });
const Stretch = z.object({
  localDate: z.iso.date(),
  index: z.int(),
  name: nameUpTo(NAME_MAX),
  task: z.string().optional(),
});

export function registerEditsHandlers(registry: ChannelRegistry, deps: EditsHandlerDeps) {
  const withHistory = <Details>(edit: (history: OwnHistory) => Outcome<Details>): Outcome<Details> => {
    const [store, user] = [deps.services.taskEventStore, signedInUser(deps.services.authManager)];
    if (!store || !user) return failed('unavailable');
    try {
      return edit({ store, userId: user.id });
    } catch (error) {
      return failed(error);
    }
  };
  return registerHandlers<EditsChannel, unknown>(registry, {
    'tasks:rename': {
      args: [Rows.extend({ title: nameUpTo(MAX_TITLE_CHARS) })],
      refuse: ({ field }) => failed(field === 'title' ? 'bad_title' : 'bad_ids'),
      handle: (_sender, edit) => withHistory((history) => renameRows(deps, history, edit)),
    },
    'tasks:renameGroup': {
      args: [Stretch],
      refuse: ({ field }) => failed(field === 'name' ? 'bad_name' : 'bad_args'),
      handle: (_sender, edit) => withHistory((history) => renameStretch(deps, history, edit)),
    },
    'tasks:delete': {
      args: [Rows],
      refuse: () => failed('bad_ids'),
      handle: (_sender, { ids }) =>
        withHistory(({ store, userId }) => {
          const result = store.deleteUserRows({ userId, ids });
          if (!result.success) return result;
          const router = deps.services.settingsManager?.getCommandRouter();
          for (const row of result.rows) router?.noteTaskDeleted(row);
          return { success: true, changed: result.rows.length };
        }),
    },
    'edits:runNow': () => {
      const [runner, user] = [deps.services.editRunner, signedInUser(deps.services.authManager)];
      return runner && user ? runner.run(user.id) : { ran: false, reason: 'unavailable' };
    },
  });
}
