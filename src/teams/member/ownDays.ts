/** Reads the member's own days from the stores, for the loop that seals them and for the member's preview alike. */
import { type DayRange, failed, groupBy, type Outcome, orElse, rowEndMs } from '@workmosaic/shared';
import type { ActivityItem, TaskEventRow } from '../../bridge/storeRows.ts';
import {
  resolveBlockActivity,
  type SpanStore,
  type TaskEventStore,
  toDoneDayEntry,
} from '../../stats/index.ts';
import type { MayLeave } from '../../taskInference/index.ts';
import { buildDayAssembly, type DayAssembly } from '../bundle/blockBundle.ts';
import type { BlockLink } from '../bundle/sanitize.ts';
import { entryId, type SharedIds } from './sharedDays.ts';

interface WorkItemSource {
  getLedger(): {
    linksForRange(range: DayRange & { scopeUserId: string }): {
      success: boolean;
      data: (BlockLink & { local_date: string })[];
    };
  } | null;
  listItems(): readonly object[];
}

/** Each getter is called at the moment of use, and answers null while its service is absent. */
export interface DaySources {
  getTaskEventStore(): Pick<
    TaskEventStore,
    | 'isOpen'
    | 'selectLocalDateRange'
    | 'selectTail'
    | 'getDayEdit'
    | 'getDayDone'
    | 'readDoneEntries'
    | 'withHandle'
  > | null;
  getSpanStore(): Pick<SpanStore, 'warm' | 'spansInWindow' | 'readAttributions'> | null;
  getWorkItems(): WorkItemSource | null;
  /** Asked about every row and entry: the timeline here is whole. */
  mayLeave: Pick<MayLeave, 'timelineRow' | 'doneEntry' | 'sharedRow' | 'sharedEntry'>;
}

interface DaysRequest extends DayRange {
  userId: string;
  tz: string;
  /** Takes the tail too: the latest rows, which aren't final yet. */
  includeTail: boolean;
}

/** Whom a day is for. */
interface Recipient {
  displayName: string;
  /** What the team has of the day already. It stays shared, whatever was switched off or excluded since. */
  shared?: SharedIds;
}

export interface OwnDay extends DayAssembly {
  /** The blocks and entries that are in the bundle. */
  ids: string[];
  /** Something was recorded that day, be it final or not. */
  hasWork: boolean;
}

export interface OwnDays {
  /** The instant up to which all rows are included; null when none is held back. */
  settledThrough: string | null;
  /** Throws when the day can't be read. */
  assemble(localDate: string, recipient: Recipient): OwnDay;
}

/** Fails when the stores can't be read: an empty bundle in place of a day would delete the day at its readers. */
export async function readOwnDays(sources: DaySources, request: DaysRequest): Promise<Outcome<OwnDays>> {
  const { userId, tz, includeTail, fromDate, toDate } = request;
  const { mayLeave } = sources;
  const store = sources.getTaskEventStore();
  if (!store?.isOpen()) return failed('store_unavailable');
  const { data: rows, error } = store.selectLocalDateRange({ userId, fromDate, toDate });
  if (error) return failed('rows_read_failed');
  const tail = includeTail ? null : store.selectTail({ userId });
  if (tail?.error) return failed('tail_read_failed');
  const tailStartMs = Date.parse(tail?.data[0]?.occurred_at ?? '');

  const rowsByDate = groupBy(rows, ({ local_date }) => local_date);
  const found = readWorkItems(sources, request);
  if (!found) return failed('links_read_failed');
  const resolveActivity = await makeActivityResolver(sources, rows, userId);

  function assemble(localDate: string, { displayName, shared }: Recipient): OwnDay {
    const done = store!.getDayDone({ userId, localDate });
    const finished = store!.readDoneEntries(userId, localDate);
    if (!done || finished.error) throw new Error('done_read_failed');
    const recorded = rowsByDate.get(localDate) ?? [];
    const leaving = recorded.flatMap((row) =>
      shared?.has(row.id) ? mayLeave.sharedRow(row) : (mayLeave.timelineRow(row) ?? []),
    );
    const entries = finished.data.flatMap((entry) => {
      const id = entryId(entry);
      if (!shared?.has(id)) {
        const allowed = mayLeave.doneEntry(entry);
        return allowed ? { id, ...toDoneDayEntry(allowed) } : [];
      }
      // The time still comes from all evidence, excluded or not, so that the entry keeps its place in the day.
      return { id, ...toDoneDayEntry(mayLeave.sharedEntry(entry)), at: toDoneDayEntry(entry).at };
    });
    const assembly = buildDayAssembly({
      rows: leaving,
      displayName,
      localDate,
      tz,
      resolveActivity,
      links: found!.links.filter(({ local_date }) => local_date === localDate),
      workItems: found!.workItems,
      edits: store!.getDayEdit({ userId, localDate })?.groups,
      includeTail,
      done: { ready: done.ready, entries },
    });
    const inBlocks = assembly.bundle.blocks.length > 0 ? leaving : [];
    return {
      ...assembly,
      ids: [...inBlocks.filter(({ settled }) => includeTail || settled !== 0), ...entries].map(
        ({ id }) => id,
      ),
      hasWork: recorded.length > 0,
    };
  }

  return {
    success: true,
    settledThrough: Number.isNaN(tailStartMs) ? null : new Date(tailStartMs).toISOString(),
    assemble,
  };
}

/** One day as the loop would seal it now; null when it can't be read. */
export async function assembleDayBundle(
  sources: DaySources,
  { userId, tz }: { userId: string; tz: string },
  localDate: string,
  recipient: Recipient,
): Promise<DayAssembly | null> {
  const request = { userId, tz, fromDate: localDate, toDate: localDate, includeTail: false };
  const days = await readOwnDays(sources, request);
  if (!days.success) return null;
  const { bundle, belowFloor, holdsBack } = days.assemble(localDate, recipient);
  return { bundle, belowFloor, holdsBack };
}

/**
 * After an error `workItems` is absent, so that readers keep the last list; an empty one would clear it. Null when the
 * links can't be read, since blocks without them would lose their tickets at the readers.
 */
function readWorkItems({ getWorkItems }: DaySources, { userId, fromDate, toDate }: DaysRequest) {
  const source = getWorkItems();
  const links = source?.getLedger()?.linksForRange({ scopeUserId: userId, fromDate, toDate });
  if (links?.success === false) return null;
  return { links: links?.data ?? [], workItems: orElse(() => source?.listItems(), undefined) };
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
  const window = {
    fromMs: Math.min(...rows.map((row) => Date.parse(row.occurred_at)).filter(Number.isFinite)),
    toMs: Math.max(...rows.flatMap((row) => rowEndMs(row) ?? [])),
  };
  await spanStore.warm(window);
  const spans = spanStore.spansInWindow({ ...window, userId });
  const attributions = spanStore.readAttributions();
  return (row) => resolveBlockActivity(row, spans, attributions);
}
