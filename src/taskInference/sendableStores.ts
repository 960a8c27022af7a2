import type { StretchGroup } from '../bridge/storeRows.ts';
import { type TaskEventStore, toDoneDayEntry, underToldTask } from '../stats/index.ts';
import type { MayLeave } from './mayLeave.ts';

/**
 * The timeline as its senders read it: without what may no longer leave. What they write, such as their answers and
 * marks, goes to the store itself.
 */
export function sendableTimeline(store: TaskEventStore, mayLeave: MayLeave) {
  type Rows = ReturnType<TaskEventStore['selectTail']>;
  const leaving = ({ data, error }: Rows): Rows => ({
    data: data.flatMap((row) => mayLeave.timelineRow(row) ?? []),
    error,
  });
  const readDoneEntries: TaskEventStore['readDoneEntries'] = (userId, localDate) => {
    const { data: entries, error } = store.readDoneEntries(userId, localDate);
    const rows = store.selectLocalDateRange({ userId, fromDate: localDate, toDate: localDate });
    const told = entries
      .flatMap((entry) => mayLeave.doneEntry(entry) ?? [])
      .map((entry) => underToldTask(entry, rows.data, leaving(rows).data));
    return { data: told, error: error ?? rows.error };
  };
  return {
    selectLocalDateRange: (range) => leaving(store.selectLocalDateRange(range)),
    selectSettledSince: (range) => leaving(store.selectSettledSince(range)),
    readDoneEntries,
    getDayDone(day) {
      const done = store.getDayDone(day);
      const { data, error } = readDoneEntries(day.userId, day.localDate);
      return done && !error ? { ...done, entries: data.map(toDoneDayEntry) } : null;
    },
    /** Without the names of groups of which something may not leave. */
    getDayEdit(day) {
      const edit = store.getDayEdit(day);
      const rows = store.selectLocalDateRange({
        ...day,
        fromDate: day.localDate,
        toDate: day.localDate,
      }).data;
      const whole = new Set(rows.filter((row) => mayLeave.isWhole(row)).map(({ id }) => id));
      const withheld = edit?.groups.filter(({ rowIds }) => !rowIds.every((id) => whole.has(id)));
      const isTold = ({ name }: StretchGroup) => !withheld?.some((group) => group.name === name);
      return edit && { ...edit, groups: edit.groups.filter(isTold) };
    },
    withHandle: (use) => store.withHandle(use),
    getWatermark: (userId) => store.getWatermark(userId),
    markDoneDay: (...day) => store.markDoneDay(...day),
  } satisfies Partial<TaskEventStore>;
}
