import { useEffect, useRef, useState } from 'react';
import type { BlockRow } from '../../bridge/storeRows.ts';
import { desktopApi } from '../desktopApi.ts';
import { useLockdownGuard } from '../lockdown/index.ts';
import { ALLOW_APP_CHALLENGE, BLOCK_ACTION_MARK_MS } from './settingsTexts.ts';

/**
 * "Always allow" and "Always block" of a blocked application, and the short marks that tell that it is done. The screen
 * shows `<LockdownChallengeDialog {...challengeProps} />`, for the person's own list holds in Lockdown.
 */
export function useBlockActions() {
  const [addedIds, setAddedIds] = useState<ReadonlySet<string>>(() => new Set());
  const timers = useRef(new Map<string, ReturnType<typeof setTimeout>>());

  const { guardAction, challengeProps } = useLockdownGuard();

  const unmark = (id: string) => {
    clearTimeout(timers.current.get(id));
    timers.current.delete(id);
    setAddedIds((ids) => new Set([...ids].filter((known) => known !== id)));
  };

  const add = async (row: BlockRow, list: 'addToNoScanList' | 'addToStaticBlockList') => {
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
  };

  const allow = async (row: BlockRow) => {
    const addRow = () => add(row, 'addToNoScanList');
    // An unreadable list may hold it.
    const isListed = await desktopApi()
      ?.isAppBlocked(row.app_name ?? '')
      .catch(() => true);
    if (isListed) guardAction(addRow, ALLOW_APP_CHALLENGE);
    else await addRow();
  };

  useEffect(() => {
    const running = timers.current;
    return () => {
      for (const timer of running.values()) clearTimeout(timer);
    };
  }, []);

  return {
    addedIds,
    onAlwaysAllow: (row: BlockRow) => void allow(row),
    onAlwaysBlock: (row: BlockRow) => void add(row, 'addToStaticBlockList'),
    challengeProps,
  };
}

export type BlockActions = ReturnType<typeof useBlockActions>;
