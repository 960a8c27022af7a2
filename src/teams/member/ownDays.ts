/** The member's days as the stores hold them: read alike for the loop that seals them and for their preview. */
import { type DayRange, failed, groupBy, type Outcome, rowEndMs } from '@workmosaic/shared';
import type { ActivityItem, TaskEventRow } from '../../bridge/storeRows.ts';
import { resolveBlockActivity, type SpanStore, type TaskEventStore } from '../../stats/index.ts';
import { buildDayAssembly, type DayAssembly } from '../bundle/blockBundle.ts';
import type { BlockLink } from '../bundle/sanitize.ts';

interface WorkItemSource {
  getLedger(): {
    linksForRange(range: DayRange & { scopeUserId: string }): {
      data: (BlockLink & { local_date: string })[];
    };
  } | null;
  listItems(): readonly object[];
}

/** Each is asked at the moment of use, and answers null while its service is absent. */
export interface DaySources {
  getTaskEventStore(): Pick<
    TaskEventStore,
    'isOpen' | 'selectLocalDateRange' | 'selectTail' | 'getDayEdit' | 'getDayDone'
  > | null;
  getSpanStore(): Pick<SpanStore, 'warm' | 'spansInWindow' | 'readAttributions'> | null;
  getWorkItems(): WorkItemSource | null;
}

interface Wanted extends DayRange {
  userId: string;
  tz: string;
  /** The rows that aren't final yet ride too. */
  includeTail: boolean;
}

export interface OwnDays {
  /** The start of the oldest row that is held back. */
  settledThrough: string | null;
  assemble(localDate: string, displayName: string): DayAssembly;
}

/** A fault is never read as an empty day: that would take the day back from its readers. */
export async function readOwnDays(sources: DaySources, wanted: Wanted): Promise<Outcome<OwnDays>> {
  const { userId, tz, includeTail, fromDate, toDate } = wanted;
  const store = sources.getTaskEventStore();
  if (!store?.isOpen()) return failed('store_unavailable');
  const { data: rows, error } = store.selectLocalDateRange({ userId, fromDate, toDate });
  if (error) return failed('rows_read_failed');
  const tail = includeTail ? null : store.selectTail({ userId });
  if (tail?.error) return failed('tail_read_failed');
  const tailStartMs = Date.parse(tail?.data[0]?.occurred_at ?? '');

  const rowsByDate = groupBy(rows, ({ local_date }) => local_date);
  const { links, workItems } = readWorkItems(sources, wanted);
  const resolveActivity = await makeActivityResolver(sources, rows, userId);
  return {
    success: true,
    settledThrough: Number.isNaN(tailStartMs) ? null : new Date(tailStartMs).toISOString(),
    assemble: (localDate, displayName) =>
      buildDayAssembly({
        rows: rowsByDate.get(localDate) ?? [],
        displayName,
        localDate,
        tz,
        resolveActivity,
        links: links.filter(({ local_date }) => local_date === localDate),
        workItems,
        edits: store.getDayEdit({ userId, localDate })?.groups,
        includeTail,
        done: store.getDayDone({ userId, localDate }),
      }),
  };
}

/** One day as the loop would seal it now; null when it can't be read. */
export async function assembleDayBundle(
  sources: DaySources,
  { displayName, ...person }: { userId: string; tz: string; displayName: string },
  localDate: string,
): Promise<DayAssembly | null> {
  const days = await readOwnDays(sources, {
    ...person,
    fromDate: localDate,
    toDate: localDate,
    includeTail: false,
  });
  return days.success ? days.assemble(localDate, displayName) : null;
}

/** Without a list the reader keeps the last one; an empty list would clear it. */
function readWorkItems({ getWorkItems }: DaySources, { userId, fromDate, toDate }: Wanted) {
  try {
    const source = getWorkItems();
    const links = source?.getLedger()?.linksForRange({ scopeUserId: userId, fromDate, toDate }).data ?? [];
    return { links, workItems: source?.listItems() };
  } catch {
    return { links: [] };
  }
}

/** The ledger of visits is large: it is read only when a final row still lacks its list. */
async function makeActivityResolver(
  { getSpanStore }: DaySources,
  rows: readonly TaskEventRow[],
  userId: string,
): Promise<(row: TaskEventRow) => ActivityItem[] | null> {
  const isNeeded = rows.some(({ settled, activity }) => settled !== 0 && !Array.isArray(activity));
  const spanStore = isNeeded ? getSpanStore() : null;
  if (!spanStore) return ({ activity }) => activity;
  await spanStore.warm();
  const spans = spanStore.spansInWindow({
    fromMs: Math.min(...rows.map((row) => Date.parse(row.occurred_at)).filter(Number.isFinite)),
    toMs: Math.max(...rows.flatMap((row) => rowEndMs(row) ?? [])),
    userId,
  });
  const attributions = spanStore.readAttributions();
  return (row) => resolveBlockActivity(row, spans, attributions);
}
