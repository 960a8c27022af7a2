import { activeSecondsOf, cutText, groupBy, sumOf } from '@workmosaic/shared';
import type { TaskEventRow } from '../bridge/storeRows.ts';
import { type DoneEntry, latestPlaceInDay, latestTimeOf, placeLinkOf } from '../stats/index.ts';
import { byText } from '../utils/byText.ts';

const RECAP_MAX_ENTRIES = 100;
const RECAP_TITLE_CAP = 300;
const OTHER_WORK = 'Other work';
/** Sorts entries without a time behind all others. */
const NO_TIME = '99';

export interface RecapEntry {
  kind: string;
  title: string;
  /** "HH:MM", or empty. */
  at: string;
  link: string | null;
}

export interface RecapThread {
  label: string;
  /** Null for the thread of entries that belong to no task of the day. */
  minutes: number | null;
  entries: RecapEntry[];
}

type TimedRow = Pick<TaskEventRow, 'session_id' | 'active_seconds' | 'duration_minutes'>;

/** What got done, by task and in the order of the day. Of the evidence only a time and a link leave the device. */
export function buildRecap(
  entries: readonly DoneEntry[],
  rows: readonly TimedRow[],
): { threads: RecapThread[] } {
  const rowsBySession = groupBy(rows, (row) => row.session_id);
  const listed = entries
    .slice(0, RECAP_MAX_ENTRIES)
    .filter(({ title }) => title)
    .sort(byTime);
  const bySession = groupBy(listed, ({ thread_label, session_id }) =>
    thread_label.startsWith('(') ? null : session_id,
  );
  const threads = [...bySession].map(
    ([session, own]): RecapThread => ({
      label: session === null ? OTHER_WORK : own[0].thread_label,
      minutes:
        session === null ? null : Math.round(sumOf(rowsBySession.get(session) ?? [], activeSecondsOf) / 60),
      entries: own.map(toRecapEntry),
    }),
  );
  const isOther = (thread: RecapThread) => Number(thread.minutes === null);
  return { threads: threads.sort((a, b) => isOther(a) - isOther(b)) };
}

function toRecapEntry({ kind, title, evidence }: DoneEntry): RecapEntry {
  return {
    kind,
    title: cutText(title, RECAP_TITLE_CAP),
    at: latestTimeOf(evidence),
    link: placeLinkOf(evidence),
  };
}

function byTime(a: DoneEntry, b: DoneEntry): number {
  return byText(latestPlaceInDay(a.evidence) || NO_TIME, latestPlaceInDay(b.evidence) || NO_TIME);
}
