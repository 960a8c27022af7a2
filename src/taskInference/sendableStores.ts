import { type SpanStore, type TaskEventStore, toDoneDayEntry } from '../stats/index.ts';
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
  const selectDoneEntries: TaskEventStore['selectDoneEntries'] = (userId, localDate) =>
    store.selectDoneEntries(userId, localDate).flatMap((entry) => mayLeave.doneEntry(entry) ?? []);
  return {
    isOpen: () => store.isOpen(),
    selectLocalDateRange: (range) => leaving(store.selectLocalDateRange(range)),
    selectSettledSince: (range) => leaving(store.selectSettledSince(range)),
    selectTail: (person) => leaving(store.selectTail(person)),
    selectDoneEntries,
    getDayDone(day) {
      const done = store.getDayDone(day);
      return done && { ...done, entries: selectDoneEntries(day.userId, day.localDate).map(toDoneDayEntry) };
    },
    getDayEdit: (day) => store.getDayEdit(day),
    setDayEdit: (edit) => store.setDayEdit(edit),
    withHandle: (use) => store.withHandle(use),
    getWatermark: (userId) => store.getWatermark(userId),
    markDoneDay: (...day) => store.markDoneDay(...day),
  } satisfies Partial<TaskEventStore>;
}

/** The ledger of visits as its senders read it. */
export function sendableVisits(store: SpanStore, mayLeave: MayLeave) {
  return {
    warm: (window) => store.warm(window),
    spansInWindow: (window) => store.spansInWindow(window).flatMap((span) => mayLeave.visit(span) ?? []),
    readAttributions: () => store.readAttributions(),
  } satisfies Partial<SpanStore>;
}
