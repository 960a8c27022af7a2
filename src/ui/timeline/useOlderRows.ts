import { HELD_DAYS } from '@workmosaic/shared';
import { desktopApi } from '../desktopApi.ts';
import { useAuthState } from '../state/index.ts';
import { readStatsRange } from '../statsRange.ts';
import { addLocalDays, hostDateKey, noonOfDate } from '../time/index.ts';
import { useRequest } from '../useRequest.ts';
import type { TaskRow } from './taskRow.ts';

/** Tells when a row may have been renamed, added or deleted; those of today change all the time. */
export const onFinalRows = (refresh: () => void) =>
  desktopApi()?.stats.onEvent(({ kind }) => {
    if (kind === 'task_inserted' || kind === 'task_removed' || kind === 'cleared') refresh();
  });

/** The rows of some days in a row, if the pages don't hold all of them. */
export function useOlderRows(dayKeys: readonly string[]) {
  const userId = useAuthState().user?.id;
  const [first, last] = [dayKeys[0], dayKeys.at(-1)!];
  const areHeld = first > hostDateKey(addLocalDays(new Date(), -HELD_DAYS));
  return useRequest<readonly TaskRow[]>(
    areHeld || !userId ? null : `rows ${userId} ${first} ${last}`,
    async () => {
      const [from, to] = [addLocalDays(noonOfDate(first), 0), addLocalDays(noonOfDate(last), 1)];
      const answer = await readStatsRange({ from: from.toISOString(), to: to.toISOString() });
      return answer?.taskEvents ?? [];
    },
    { remembers: true, onPush: onFinalRows },
  );
}

/** Each row once. One that is held is the newer: it hears of every change. */
export function withOlderRows(
  held: readonly TaskRow[],
  older: readonly TaskRow[] | undefined,
): readonly TaskRow[] {
  if (!older?.length) return held;
  const heldIds = new Set(held.map(({ id }) => id));
  return [...held, ...older.filter(({ id }) => !heldIds.has(id))];
}
