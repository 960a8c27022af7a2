import { useCallback, useEffect, useMemo, useState } from 'react';
import { desktopApi } from '../desktopApi.ts';
import type { WorkItemLink } from '../detail/index.ts';

/** One object for every empty answer, so that what depends on it isn't drawn anew. */
const NO_LINKS: ReadonlyMap<string, WorkItemLink> = new Map();

type LinkRow = WorkItemLink & { block_id: string };

/** The work items that the days' rows are linked to, by the id of the row. */
export function useWorkItemLinks(fromDate: string | undefined, toDate: string | undefined) {
  const [byBlock, setByBlock] = useState(NO_LINKS);
  const [reloads, setReloads] = useState(0);
  const refresh = useCallback(() => setReloads((count) => count + 1), []);

  useEffect(() => {
    window.addEventListener('focus', refresh);
    return () => window.removeEventListener('focus', refresh);
  }, [refresh]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the counter only asks for another read
  useEffect(() => {
    const channels = desktopApi()?.workItems;
    if (!fromDate || !toDate || !channels) return setByBlock(NO_LINKS);
    let isCurrent = true;
    const show = (rows: readonly LinkRow[]) => {
      if (!isCurrent) return;
      setByBlock(rows.length > 0 ? new Map(rows.map((row) => [row.block_id, row])) : NO_LINKS);
    };
    channels.linksForRange({ fromDate, toDate }).then(
      (answer) => show((answer as { links?: LinkRow[] } | undefined)?.links ?? []),
      () => show([]),
    );
    return () => {
      isCurrent = false;
    };
  }, [fromDate, toDate, reloads]);
  return useMemo(() => ({ byBlock, refresh }), [byBlock, refresh]);
}
