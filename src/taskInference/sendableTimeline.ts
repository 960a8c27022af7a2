import type { StretchGroup } from '../bridge/storeRows.ts';
import { type TaskEventStore, toDoneDayEntry, underToldTask } from '../stats/index.ts';
import type { Sendable } from './sendable.ts';

/**
 * The timeline as its senders read it: without what may no longer leave. What they write, such as their answers and
 * marks, goes to the store itself.
 */
export function sendableTimeline(store: TaskEventStore, sendable: Sendable) {
  type Rows = ReturnType<TaskEventStore['selectTail']>;
  /** `days` are all rows of the days that the others are of. */
  const leaving = ({ data, error }: Rows, days: Rows = { data, error }): Rows => {
    const { timelineRow } = sendable.ofDays(days.data);
    return { data: data.flatMap((row) => timelineRow(row) ?? []), error: error ?? days.error };
  };
  const readDoneEntries: TaskEventStore['readDoneEntries'] = (userId, localDate) => {
    const { data: entries, error } = store.readDoneEntries(userId, localDate);
    const rows = store.selectLocalDateRange({ userId, fromDate: localDate, toDate: localDate });
    const told = entries
      .flatMap((entry) => sendable.doneEntry(entry) ?? [])
      .map((entry) => underToldTask(entry, rows.data, leaving(rows).data));
    return { data: told, error: error ?? rows.error };
  };
  return {
    selectLocalDateRange: (range) => leaving(store.selectLocalDateRange(range)),
    selectSettledSince({ userId, sinceIso }) {
      const rows = store.selectSettledSince({ userId, sinceIso });
      const days = rows.data.flatMap(({ local_date }) => local_date ?? []).sort();
      const [fromDate, toDate] = [days[0] ?? '', days.at(-1) ?? ''];
      return leaving(rows, store.selectLocalDateRange({ userId, fromDate, toDate }));
    },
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
      const whole = new Set(rows.filter(sendable.ofDays(rows).isWhole).map(({ id }) => id));
      const withheld = edit?.groups.filter(({ rowIds }) => !rowIds.every((id) => whole.has(id)));
      const isTold = ({ name }: StretchGroup) => !withheld?.some((group) => group.name === name);
      return edit && { ...edit, groups: edit.groups.filter(isTold) };
    },
    withHandle: (use) => store.withHandle(use),
    getWatermark: (userId) => store.getWatermark(userId),
    markDoneDay: (...day) => store.markDoneDay(...day),
  } satisfies Partial<TaskEventStore>;
}
