import { z } from 'zod';
import type { DoneEntry } from '../bridge/channels/finishedDays.ts';
import { registerHandlers } from '../bridge/handlers.ts';
import type { ChannelRegistry } from '../platform/platform.ts';
import { type Account, signedInUser, type TaskEventStore } from '../stats/index.ts';

type DoneStore = Pick<TaskEventStore, 'isOpen' | 'selectDoneEntries' | 'selectDoneEntriesRange'>;

export interface DoneHandlerDeps {
  getTaskEventStore(): DoneStore | null;
  getAuthManager(): Pick<Account, 'getSession'> | null;
}

export const DayRangeSchema = z.object({ fromDate: z.iso.date(), toDate: z.iso.date() });

const noEntries = () => ({ entries: [] });

export function registerDoneHandlers(registry: ChannelRegistry, deps: DoneHandlerDeps) {
  const readEntries = (select: (store: DoneStore, userId: string) => DoneEntry[]) => {
    const store = deps.getTaskEventStore();
    const user = signedInUser(deps.getAuthManager());
    // The page says that it can't be read, and not that nothing got done.
    if (store?.isOpen() === false) throw new Error('The list of finished work could not be read');
    return store && user ? { entries: select(store, user.id) } : noEntries();
  };
  return registerHandlers<'done:getDayEntries' | 'done:getRangeEntries', unknown>(registry, {
    'done:getDayEntries': {
      args: [z.iso.date()],
      refuse: noEntries,
      handle: (_sender, day) => readEntries((store, userId) => store.selectDoneEntries(userId, day)),
    },
    'done:getRangeEntries': {
      args: [DayRangeSchema],
      refuse: noEntries,
      handle: (_sender, { fromDate, toDate }) =>
        readEntries((store, userId) => store.selectDoneEntriesRange(userId, fromDate, toDate)),
    },
  });
}
