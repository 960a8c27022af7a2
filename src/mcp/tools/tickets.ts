import {
  type DayRange,
  dayKeyInZone,
  groupBy,
  markdownText,
  ONE_DAY_MS,
  pluralize,
  sumOf,
} from '@workmosaic/shared';
import type { Extent } from '../../done/index.ts';
import { stripInvisible } from '../../stats/index.ts';
import type { Ticket } from '../../workItems/index.ts';
import { fmtMonthDay, fmtSeconds, paragraphs } from './format.ts';
import type { Moment } from './sources.ts';

const UNTOUCHED_DAYS = 7;
const TICKETS_PREAMBLE =
  "Observed active time in blocks linked to each board item; a block links to at most one item and the timeline itself is unchanged by it. Status is the board's at its last sync.";

export type SyncedItem = Pick<
  Ticket,
  'ref' | 'key' | 'title' | 'url' | 'status' | 'status_cat' | 'resolved_at'
>;

/** One linked block. */
export interface TicketRow extends Extent {
  item_ref: string;
  item_key: string | null;
  item_url: string | null;
  /** The blocks with the same value count as one sitting, or as one day (see `Tickets.unit`). */
  group_key: string;
  sec: number;
  member_name?: string;
}

export interface Tickets {
  rows: readonly TicketRow[];
  items: readonly SyncedItem[];
  range: DayRange;
  tz: string;
  unit: 'sitting' | 'day';
  /** The items with time since `untouchedSince`. When this is missing, the untouched items aren't listed. */
  recentRefs?: readonly string[];
}

export const untouchedSince = ({ nowMs, tz }: Moment) =>
  dayKeyInZone(nowMs - UNTOUCHED_DAYS * ONE_DAY_MS, tz);

/** An empty text, or one with a line feed at each end. */
export function renderTickets(tickets: Tickets): string {
  const { range, tz, recentRefs } = tickets;
  const byRef = new Map(tickets.items.map((item) => [item.ref, item]));
  const rowsByRef = groupBy(tickets.rows, (row) => row.item_ref);
  const closedAt = (item?: SyncedItem): number | null => {
    if (item?.status_cat !== 'done' || !Number.isFinite(item.resolved_at)) return null;
    const day = dayKeyInZone(item.resolved_at!, tz);
    return day >= range.fromDate && day <= range.toDate ? item.resolved_at : null;
  };
  const isFinished = (ref: string) => closedAt(byRef.get(ref)) !== null;
  const secondsOf = (ref: string) => sumOf(rowsByRef.get(ref) ?? [], ({ sec }) => sec);

  const itemLine = (ref: string): string => {
    const [item, rows] = [byRef.get(ref), rowsByRef.get(ref)];
    // Items of a source without keys have their title as the key, which is shown only once.
    const name = item
      ? [...new Set([item.key, stripInvisible(item.title)])].join(' ')
      : rows?.[0].item_key || ref;
    const closed = closedAt(item);
    const status = item?.status
      ? ` (${item.status}${closed === null ? '' : ` ${fmtMonthDay(closed, tz)}`})`
      : '';
    const time = rows ? observedTime(rows, tickets) : 'no observed time in this range';
    const url = item?.url || rows?.[0].item_url;
    return `- ${markdownText(`${name}${status}`)} · ${time}${url ? ` · ${markdownText(url)}` : ''}`;
  };

  const finished = [...byRef.keys()].filter(isFinished);
  const inProgress = [...rowsByRef.keys()]
    .filter((ref) => !isFinished(ref))
    .sort((a, b) => secondsOf(b) - secondsOf(a));
  const body = paragraphs(
    finished.length > 0 && ['Finished:', ...finished.map(itemLine)],
    inProgress.length > 0 && ['In progress:', ...inProgress.map(itemLine)],
    recentRefs ? stalledItemsLine([...byRef.values()], new Set(recentRefs)) : '',
  );
  return body && `\n${paragraphs('## Tickets', TICKETS_PREAMBLE, body)}\n`;
}

function observedTime(rows: readonly TicketRow[], { unit, tz }: Tickets): string {
  const groups = pluralize(new Set(rows.map((row) => row.group_key)).size, unit);
  const blocks = `${pluralize(rows.length, 'block')} ${unit === 'day' ? 'on' : 'in'} ${groups}`;
  const first = Math.min(...rows.map(({ start }) => start).filter(Number.isFinite));
  const last = Math.max(...rows.map(({ end }) => end).filter(Number.isFinite));
  const when = Number.isFinite(first + last) ? `, ${fmtMonthDay(first, tz)} to ${fmtMonthDay(last, tz)}` : '';
  const names = [...new Set(rows.map((row) => row.member_name).filter(Boolean))].join(', ');
  return `${fmtSeconds(sumOf(rows, ({ sec }) => sec))} across ${blocks}${when}${names && ` by ${markdownText(names)}`}`;
}

function stalledItemsLine(items: readonly SyncedItem[], recentRefs: ReadonlySet<string>): string {
  const keys = items
    .filter(({ status_cat, ref }) => status_cat === 'in_progress' && !recentRefs.has(ref))
    .map(({ key }) => key);
  if (keys.length === 0) return '';
  return `Untouched: ${pluralize(keys.length, 'item')} in progress with no observed time in the last ${UNTOUCHED_DAYS} days: ${markdownText(keys.join(', '))}`;
}
