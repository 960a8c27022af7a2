import type { Settings } from '@workmosaic/shared';
import {
  type Account,
  type BlockStore,
  type SpanStore,
  sessionBlockStore,
  signedInUser,
  type TaskEventStore,
} from '../stats/index.ts';
import type { ReadResult } from '../storage/index.ts';
import type { WindowAssembler } from '../taskInference/index.ts';
import { previousDayKey } from '../utils/dayInTz.ts';
import { orNull } from './capture.ts';

export interface GaugeSources {
  authManager: Pick<Account, 'getSession'>;
  settingsManager: { getSettings(): Partial<Settings> };
  blockStore: BlockStore;
  taskEventStore: TaskEventStore;
  getSpanStore(): Pick<SpanStore, 'diagCounters'> | null;
  getAssembler(): Pick<WindowAssembler, 'inferTaskClient'> | null;
}

export type Gauges = ReturnType<typeof collectGauges>;

/** Numbers that show whether recording works. Null means that a number can't be read, and 0 that the day was empty. */
export function collectGauges(sources: GaugeSources, today: string) {
  const { authManager, settingsManager, taskEventStore } = sources;
  const userId = signedInUser(authManager)?.id;
  const blocks = orNull(() => sessionBlockStore(sources.blockStore, authManager));
  // The heartbeat goes early in the day, when only yesterday's blocks are complete.
  const yesterday = previousDayKey(today) ?? today;
  return {
    spans_appended_today: orNull(() => sources.getSpanStore()?.diagCounters().spansToday),
    blocks_written_today: counted(
      () => (userId ? taskEventStore.countByLocalDate({ userId, days: 2 }) : undefined),
      (rowsByDay) => rowsByDay.get(today),
    ),
    distractions_blocked_yesterday: counted(
      () => blocks?.countForLocalDate(yesterday),
      (count) => count,
    ),
    unblocks_used_yesterday: counted(
      () => blocks?.selectUnblockDays({ fromDate: yesterday, toDate: yesterday }),
      (days) => days.at(0)?.unblocks_used,
    ),
    daily_quota: orNull(() => settingsManager.getSettings().daily_quota),
    infer_calls_today: orNull(() => sources.getAssembler()?.inferTaskClient.callsToday),
  };
}

function counted<Data>(
  read: () => ReadResult<Data> | undefined,
  countOf: (data: Data) => number | undefined,
): number | null {
  const result = orNull(read);
  return result && !result.error ? (countOf(result.data) ?? 0) : null;
}
