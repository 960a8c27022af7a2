import { HELD_DAYS } from '@workmosaic/shared';
import { useAuthState } from '../state/index.ts';
import { readStatsRange } from '../statsRange.ts';
import { addLocalDays, hostDateKey, noonOfDate } from '../time/index.ts';
import { useRequest } from '../useRequest.ts';
import type { TaskRow } from './taskRow.ts';

/** The rows of some days in a row, if the pages don't hold all of them. */
export function useOlderRows(dayKeys: readonly string[]) {
  const userId = useAuthState().user?.id;
  const [first, last] = [dayKeys[0], dayKeys.at(-1)!];
  const areHeld = first > hostDateKey(addLocalDays(new Date(), -HELD_DAYS));
  return useRequest<readonly TaskRow[]>(
    areHeld || !userId ? null : `${userId} ${first} ${last}`,
    async () => {
      const [from, to] = [addLocalDays(noonOfDate(first), 0), addLocalDays(noonOfDate(last), 1)];
      const answer = await readStatsRange({ from: from.toISOString(), to: to.toISOString() });
      return answer?.taskEvents ?? [];
    },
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
