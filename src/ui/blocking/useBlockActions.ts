import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import type { BlockRow } from '../../bridge/storeRows.ts';
import { desktopApi } from '../desktopApi.ts';
import { BLOCK_ACTION_MARK_MS } from './settingsTexts.ts';

/** "Always allow" and "Always block" of a blocked application, and the short marks that tell that it is done. */
export function useBlockActions() {
  const [addedIds, setAddedIds] = useState<ReadonlySet<string>>(() => new Set());
  const timers = useRef(new Map<string, ReturnType<typeof setTimeout>>());

  const unmark = useCallback((id: string) => {
    clearTimeout(timers.current.get(id));
    timers.current.delete(id);
    setAddedIds((ids) => new Set([...ids].filter((known) => known !== id)));
  }, []);

  const add = useCallback(
    async (row: BlockRow, list: 'addToNoScanList' | 'addToStaticBlockList') => {
      if (!row.app_name) return;
      clearTimeout(timers.current.get(row.id));
      timers.current.set(
        row.id,
        setTimeout(() => unmark(row.id), BLOCK_ACTION_MARK_MS),
      );
      setAddedIds((ids) => new Set(ids).add(row.id));
      try {
        await desktopApi()?.[list](row.app_name);
      } catch (error) {
        console.error(`[useBlockActions] ${list} failed:`, error);
        unmark(row.id);
      }
    },
    [unmark],
  );

  useEffect(() => {
    const running = timers.current;
    return () => {
      for (const timer of running.values()) clearTimeout(timer);
    };
  }, []);

  return useMemo(
    () => ({
      addedIds,
      onAlwaysAllow: (row: BlockRow) => void add(row, 'addToNoScanList'),
      onAlwaysBlock: (row: BlockRow) => void add(row, 'addToStaticBlockList'),
    }),
    [addedIds, add],
  );
}

export type BlockActions = ReturnType<typeof useBlockActions>;
