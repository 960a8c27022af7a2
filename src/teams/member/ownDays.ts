/** Reads the member's own days from the stores, for the loop that seals them and for the member's preview alike. */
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

/** Each getter is called at the moment of use, and answers null while its service is absent. */
export interface DaySources {
  getTaskEventStore(): Pick<
    TaskEventStore,
    'isOpen' | 'selectLocalDateRange' | 'selectTail' | 'getDayEdit' | 'getDayDone'
  > | null;
  getSpanStore(): Pick<SpanStore, 'warm' | 'spansInWindow' | 'readAttributions'> | null;
  getWorkItems(): WorkItemSource | null;
}

interface DaysRequest extends DayRange {
  userId: string;
  tz: string;
  /** Takes the tail too: the latest rows, which aren't final yet. */
  includeTail: boolean;
}

export interface OwnDays {
  /** The instant up to which all rows are included; null when none is held back. */
  settledThrough: string | null;
  assemble(localDate: string, displayName: string): DayAssembly;
}

/** Fails when the stores can't be read: an empty bundle in place of a day would delete the day at its readers. */
export async function readOwnDays(sources: DaySources, request: DaysRequest): Promise<Outcome<OwnDays>> {
  const { userId, tz, includeTail, fromDate, toDate } = request;
  const store = sources.getTaskEventStore();
  if (!store?.isOpen()) return failed('store_unavailable');
  const { data: rows, error } = store.selectLocalDateRange({ userId, fromDate, toDate });
  if (error) return failed('rows_read_failed');
  const tail = includeTail ? null : store.selectTail({ userId });
  if (tail?.error) return failed('tail_read_failed');
  const tailStartMs = Date.parse(tail?.data[0]?.occurred_at ?? '');

  const rowsByDate = groupBy(rows, ({ local_date }) => local_date);
  const { links, workItems } = readWorkItems(sources, request);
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

/** After an error `workItems` is absent, so that readers keep the last list; an empty one would clear it. */
function readWorkItems({ getWorkItems }: DaySources, { userId, fromDate, toDate }: DaysRequest) {
  try {
    const source = getWorkItems();
    const links = source?.getLedger()?.linksForRange({ scopeUserId: userId, fromDate, toDate }).data ?? [];
    return { links, workItems: source?.listItems() };
  } catch {
    return { links: [] };
  }
}

/** Reads the ledger of visits, which is large, only when a final row still lacks its list of activity. */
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
