import type { DoneDays, DoneEntry } from '../../bridge/channels/finishedDays.ts';
import { parseClockMinutes } from '../time/index.ts';
import { DONE_KINDS, type DoneKind } from './kinds.ts';
import { type DonePlace, doneGroupOf, type EvidenceItem, placesOf } from './places.ts';

export type { DoneDays, DoneEntry };

/** A day of a team member's finished work. */
export interface TeamDoneDay {
  local_date: string;
  done: {
    thread?: string | null;
    kind: string;
    title: string;
    /** "HH:MM" */
    at?: string | null;
    places?: EvidenceItem[] | null;
  }[];
}

/** An entry as the views of a week show it. */
export interface DoneRow {
  day: string;
  thread: string;
  kind: string;
  title: string;
  /** Minute of the day, -1 when the entry names no time. */
  minutes: number;
  group: DoneKind;
  places: DonePlace[];
}

/** What several days have of them. `pending` are the days with work whose list has yet to be made. */
export interface DoneRows {
  rows: DoneRow[];
  pending: readonly string[];
}

const OTHER_WORK = 'Other work';

/** Said in place of the entries of days that are over. */
export const noEntriesText = ({ pending }: Pick<DoneRows, 'pending'>, when = 'on this day'): string =>
  pending.length > 0 ? 'Not ready yet.' : `No finished work recorded ${when}.`;

/** The latest time in the entry's evidence, as a minute since its day began; -1 when there is none. */
export const doneEntryMinute = (entry: Pick<DoneEntry, 'evidence'>): number =>
  Math.max(-1, ...entry.evidence.map(minuteOf));

function minuteOf({ time, next_day }: EvidenceItem): number {
  const minute = parseClockMinutes(time);
  return next_day && minute >= 0 ? minute + 24 * 60 : minute;
}

export const sortDoneEntries = <E extends Pick<DoneEntry, 'evidence'>>(entries: readonly E[]): E[] =>
  entries.toSorted((a, b) => doneEntryMinute(a) - doneEntryMinute(b));

/** Epoch milliseconds of a minute of a day by the computer's clock; not a number when either is missing. */
export function minuteToInstant(dayKey: string, minute: number): number {
  const [year, month, day] = dayKey.split('-').map(Number);
  return minute < 0 || !year ? Number.NaN : new Date(year, month - 1, day, 0, minute).getTime();
}

export const threadLabel = (entry: Pick<DoneEntry, 'thread_label'>): string =>
  entry.thread_label.startsWith('(') ? OTHER_WORK : entry.thread_label;

export const entryPlaces = (entry: Pick<DoneEntry, 'evidence'>): DonePlace[] => placesOf(entry.evidence);

export function toDoneRows(entries: readonly DoneEntry[]): DoneRow[] {
  return entries.map((entry) => ({
    day: entry.local_date ?? '',
    thread: threadLabel(entry),
    kind: entry.kind,
    title: entry.title,
    minutes: doneEntryMinute(entry),
    group: doneGroupOf(entry.evidence, entry.title),
    places: entryPlaces(entry),
  }));
}

export function flattenDayDone(days: readonly TeamDoneDay[]): DoneRow[] {
  return days.flatMap(({ local_date, done }) =>
    done.map(({ thread, kind, title, at, places }) => ({
      day: local_date,
      thread: thread || OTHER_WORK,
      kind,
      title,
      minutes: parseClockMinutes(at),
      group: doneGroupOf(places ?? [], title),
      places: placesOf(places ?? []),
    })),
  );
}

export interface DoneGroup {
  key: DoneKind;
  label: string;
  entries: DoneRow[];
}

/** The groups that have entries, each sorted by day and time. */
export function groupDoneEntries(rows: readonly DoneRow[]): DoneGroup[] {
  const ordered = rows.toSorted((a, b) => (a.day === b.day ? a.minutes - b.minutes : a.day < b.day ? -1 : 1));
  return DONE_KINDS.map((kind) => ({
    ...kind,
    entries: ordered.filter((row) => row.group === kind.key),
  })).filter(({ entries }) => entries.length > 0);
}
