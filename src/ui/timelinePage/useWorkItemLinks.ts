import { desktopApi } from '../desktopApi.ts';
import type { TicketLink } from '../detail/index.ts';
import { useRequest } from '../useRequest.ts';

/** One object for every empty answer, so that what depends on it isn't drawn anew. */
const NO_LINKS: ReadonlyMap<string, TicketLink> = new Map();

/** The tickets that the days' rows are linked to, by the id of the row. After a failed read no links show. */
export function useWorkItemLinks(fromDate: string, toDate: string) {
  const read = async () => {
    const answer = await desktopApi()?.workItems.linksForRange({ fromDate, toDate });
    const rows = answer?.links ?? [];
    return rows.length > 0 ? new Map(rows.map((row) => [row.block_id, row])) : NO_LINKS;
  };
  const { answer, refresh } = useRequest(`${fromDate} ${toDate}`, read, {
    onFocus: true,
  });
  return { byBlock: answer ?? NO_LINKS, refresh };
}
