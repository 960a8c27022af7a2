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
    () => readDay(localDate),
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

/** While nobody is signed in there is nothing to read, which is no failure. */
const NOBODY = ['not_authenticated', 'no_user_id'];

async function readDay(localDate: string): Promise<readonly BlockRow[]> {
  const { rows = [], error } = (await desktopApi()?.stats.getDayBlocks(localDate)) ?? {};
  if (error && !NOBODY.includes(error)) throw new Error(error);
  return rows;
}
