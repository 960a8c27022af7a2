import { type DayRange, groupBy, markdownText, orElse } from '@workmosaic/shared';
import { toDoneEntry } from '../../../stats/index.ts';
import type { SqliteDatabase } from '../../../storage/index.ts';
import type { Block } from '../blocks.ts';
import { paragraphs } from '../format.ts';
import { IN_RANGE, isOneDay } from '../range.ts';
import { SEARCH_MAX_DONE } from '../search.ts';
import { contains, selectRows } from '../sources.ts';
import type { SoloCall } from './soloStores.ts';

const SELECT_DONE = `SELECT local_date, thread_label, kind, title FROM done_entries
  WHERE user_id = @userId AND sendable(evidence) IS NOT NULL`;
const WHAT_DONE_IS =
  'What got finished or moved forward, from what the user wrote, sent, edited, pushed and attended; written once a day is over.';

export interface DoneRow {
  local_date: string;
  thread_label: string;
  kind: string;
  title: string;
}

/** A label in parentheses, such as "(no block on this day)", stands for a thread that is missing. */
const entryText = ({ kind, title, thread_label }: DoneRow) =>
  markdownText(`${kind}: ${title}${thread_label.startsWith('(') ? '' : ` (${thread_label})`}`);

/**
 * Gives statements the function `sendable`, which answers an entry's evidence, or NULL where some of it is a push and the
 * person doesn't share those: the entry's title may tell of any of its evidence.
 */
export function defineSendable(db: SqliteDatabase, { readsGit }: Pick<SoloCall, 'readsGit'>): void {
  db.function('sendable', (evidence) => {
    const items = toDoneEntry({ evidence }).evidence;
    return readsGit || items.every(({ kind }) => kind !== 'push') ? JSON.stringify(items) : null;
  });
}

export function readDone(call: SoloCall, range: DayRange): DoneRow[] {
  const { db, userId } = call;
  return orElse(
    () => selectRows(db, `${SELECT_DONE} AND ${IN_RANGE} ORDER BY local_date, rowid`, { userId, ...range }),
    [],
  );
}

export function doneSection(entries: readonly DoneRow[], range: DayRange): string {
  if (entries.length === 0) return '';
  const linesOf = (rows: readonly DoneRow[]) => rows.map((row) => `- ${entryText(row)}`);
  if (isOneDay(range)) return paragraphs('## Done', [WHAT_DONE_IS, ...linesOf(entries)]);
  const days = [...groupBy(entries, (entry) => entry.local_date)];
  return paragraphs('## Done', WHAT_DONE_IS, ...days.map(([day, rows]) => [`**${day}**`, ...linesOf(rows)]));
}

/** Takes the descriptions out of the blocks of days that have a Done list, which already tells what happened. */
export function withoutProseOnDoneDays<Row extends Block>(
  rows: readonly Row[],
  entries: readonly DoneRow[],
): Row[] {
  const days = new Set<string | null>(entries.map((entry) => entry.local_date));
  return rows.map((row) => (days.has(row.local_date) ? { ...row, description: null, evidence: null } : row));
}

/** The newest matching entries, the oldest of them first. */
export function doneMatches(call: SoloCall, query: string, range: DayRange | null) {
  const { db, userId } = call;
  const { condition, patterns } = contains(['title', 'thread_label'], [query]);
  const sql = `${SELECT_DONE} ${range ? `AND ${IN_RANGE}` : ''} AND ${condition}
    ORDER BY local_date DESC, rowid DESC LIMIT ${SEARCH_MAX_DONE + 1}`;
  const rows = orElse(() => selectRows<DoneRow>(db, sql, { userId, ...patterns, ...range }), []);
  const lines = rows.slice(0, SEARCH_MAX_DONE).map((row) => `- ${row.local_date} ${entryText(row)}`);
  return { lines: lines.reverse(), truncated: rows.length > SEARCH_MAX_DONE };
}
