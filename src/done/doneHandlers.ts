import { type DayRange, dayKeyInZone, type Settings } from '@workmosaic/shared';
import { z } from 'zod';
import type { DoneDays } from '../bridge/channels/finishedDays.ts';
import { registerHandlers } from '../bridge/handlers.ts';
import type { ChannelRegistry } from '../platform/platform.ts';
import { type Account, signedInUser, type TaskEventStore } from '../stats/index.ts';
import { resolveTimezone } from '../utils/dayInTz.ts';
import type { Slots } from '../utils/slots.ts';
import { workdaysToList } from './pass/doneTables.ts';

type DoneStore = Pick<TaskEventStore, 'selectDoneEntriesRange' | 'withHandle'>;

export interface DoneHandlerDeps {
  services: Slots<{
    taskEventStore: DoneStore;
    authManager: Pick<Account, 'getSession'>;
    settingsManager: { getSettings(): Partial<Settings> | null };
  }>;
  now: () => number;
}

export const DayRangeSchema = z.object({ fromDate: z.iso.date(), toDate: z.iso.date() });

const noEntries = (): DoneDays => ({ entries: [], pending: [] });

export function registerDoneHandlers(registry: ChannelRegistry, deps: DoneHandlerDeps) {
  const readDays = ({ fromDate, toDate }: DayRange): DoneDays => {
    const store = deps.services.taskEventStore;
    const userId = signedInUser(deps.services.authManager)?.id;
    if (!store || !userId) return noEntries();
    const today = dayKeyInZone(deps.now(), resolveTimezone(deps.services.settingsManager?.getSettings()));
    const toList = store.withHandle((db) => workdaysToList(db, userId, today));
    // The page says that it can't be read, and not that nothing got done.
    if (!toList.success) throw new Error('The list of finished work could not be read');
    return {
      entries: store.selectDoneEntriesRange(userId, fromDate, toDate),
      pending: toList.data.filter((day) => day >= fromDate && day <= toDate),
    };
  };
  return registerHandlers<'done:getDayEntries' | 'done:getRangeEntries', unknown>(registry, {
    'done:getDayEntries': {
      args: [z.iso.date()],
      refuse: noEntries,
      handle: (_sender, day) => readDays({ fromDate: day, toDate: day }),
    },
    'done:getRangeEntries': {
      args: [DayRangeSchema],
      refuse: noEntries,
      handle: (_sender, range) => readDays(range),
    },
  });
}
