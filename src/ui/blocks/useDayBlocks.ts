import { useEffect } from 'react';
import type { BlockRow } from '../../bridge/storeRows.ts';
import { desktopApi } from '../desktopApi.ts';
import { type Request, useRequest } from '../useRequest.ts';

/** The blocked distractions of a day, newest first, as they happen. Another refresh key reads the same day again. */
export function useDayBlocks(
  localDate: string,
  userId?: string,
  refreshKey = '',
): Request<readonly BlockRow[]> {
  const request = useRequest<readonly BlockRow[]>(
    localDate ? `${userId} ${localDate}` : null,
    async () => (await desktopApi()?.stats.getDayBlocks(localDate))?.rows ?? [],
    { refreshKey },
  );
  const { amend } = request;
  useEffect(
    () =>
      desktopApi()?.stats.onEvent((event) => {
        if (event.kind === 'cleared') amend(() => []);
        if (event.kind !== 'block_inserted' || event.row.local_date !== localDate) return;
        amend((rows) => (rows.some(({ id }) => id === event.row.id) ? rows : [event.row, ...rows]));
      }),
    [localDate, amend],
  );
  return request;
}
