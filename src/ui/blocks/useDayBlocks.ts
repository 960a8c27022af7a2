import { useEffect, useState } from 'react';
import type { BlockRow } from '../../bridge/storeRows.ts';
import { desktopApi } from '../desktopApi.ts';

/**
 * The blocked distractions of a day, newest first, as they happen; `null` until they were read. Another account or
 * refresh key reads the same day again.
 */
export function useDayBlocks(
  localDate: string,
  userId?: string,
  refreshKey = '',
): readonly BlockRow[] | null {
  const [answer, setAnswer] = useState<{ localDate: string; rows: readonly BlockRow[] } | null>(null);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the account and the key only ask for another read
  useEffect(() => {
    if (!localDate) return;
    let isCurrent = true;
    const show = (rows: readonly BlockRow[]) => isCurrent && setAnswer({ localDate, rows });
    const api = desktopApi();
    api?.stats.getDayBlocks(localDate).then(
      (day) => show(day?.rows ?? []),
      () => show([]),
    );
    return () => {
      isCurrent = false;
    };
  }, [localDate, userId, refreshKey]);

  useEffect(
    () =>
      desktopApi()?.stats.onEvent((event) => {
        setAnswer((shown) => {
          if (!shown) return shown;
          if (event.kind === 'cleared') return { ...shown, rows: [] };
          if (event.kind !== 'block_inserted' || event.row.local_date !== shown.localDate) return shown;
          if (shown.rows.some(({ id }) => id === event.row.id)) return shown;
          return { ...shown, rows: [event.row, ...shown.rows] };
        });
      }),
    [],
  );
  return answer?.localDate === localDate ? answer.rows : null;
}
