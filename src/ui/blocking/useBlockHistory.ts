import { useEffect } from 'react';
import type { BlockHistory } from '../../bridge/channels/blocking.ts';
import type { StatsEvent } from '../../bridge/statsEvents.ts';
import { desktopApi } from '../desktopApi.ts';
import { useAuthState } from '../state/index.ts';
import { useRequest } from '../useRequest.ts';

/** As many as the background's cache holds. */
const MOST_BLOCK_ROWS = 30_000;
const MOST_UNBLOCK_DAYS = 90;

export function applyBlockHistoryEvent(history: BlockHistory, event: StatsEvent): BlockHistory {
  switch (event.kind) {
    case 'cleared':
      return { ...history, blockEvents: [], unblockDays: [], lifetimeCount: 0 };
    case 'block_inserted':
      if (history.blockEvents.some(({ id }) => id === event.row.id)) return history;
      return {
        ...history,
        blockEvents: [event.row, ...history.blockEvents].slice(0, MOST_BLOCK_ROWS),
        lifetimeCount: history.lifetimeCount + 1,
      };
    case 'unblock_day_updated': {
      const others = history.unblockDays.filter(({ local_date }) => local_date !== event.row.local_date);
      const days = [event.row, ...others].sort((a, b) => b.local_date.localeCompare(a.local_date));
      return { ...history, unblockDays: days.slice(0, MOST_UNBLOCK_DAYS) };
    }
    default:
      return history;
  }
}

async function readHistory(userId: string): Promise<BlockHistory | undefined> {
  const history = await desktopApi()?.stats.getBlockHistory();
  // An answer about somebody else comes late, from before an account switch.
  return history?.userId === userId ? history : undefined;
}

/** The signed-in person's recent blocks and unblocks: read once, then kept current by the pushes. */
export function useBlockHistory() {
  const userId = useAuthState().user?.id ?? null;
  const request = useRequest(userId, () => readHistory(userId!));
  const { amend } = request;
  useEffect(
    () =>
      desktopApi()?.stats.onEvent((event) =>
        amend((history) => history && applyBlockHistoryEvent(history, event)),
      ),
    [amend],
  );
  return request;
}
