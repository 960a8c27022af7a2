import { groupBy, markdownText } from '@workmosaic/shared';
import type { DayRange } from '../../../bridge/channels/outcomes.ts';
import { orElse } from '../../orElse.ts';
import type { Block } from '../blocks.ts';
import { paragraphs } from '../format.ts';
import { IN_RANGE, isOneDay } from '../range.ts';
import { SEARCH_MAX_DONE } from '../search.ts';
import { containing, selectRows } from '../sources.ts';
import type { SoloCall } from './soloStores.ts';

const SELECT_DONE = 'SELECT local_date, thread_label, kind, title FROM done_entries WHERE user_id = @userId';
const EVIDENCE_ITEMS = "json_each(IIF(json_valid(evidence), evidence, '[]')) item";
/**
 * For readers without the consent to git's history: its pushes name repositories and commits, and so do the titles of
 * entries that rest on nothing else.
 */
export const RESTS_ON_MORE_THAN_PUSHES = `(SELECT min(item.value ->> 'kind' IS 'push') FROM ${EVIDENCE_ITEMS}) IS NOT 1`;
export const EVIDENCE_WITHOUT_PUSHES = `(SELECT json_group_array(json(item.value)) FROM ${EVIDENCE_ITEMS}
  WHERE item.value ->> 'kind' IS NOT 'push')`;

const selectDone = ({ readsGit }: SoloCall) =>
  readsGit ? SELECT_DONE : `${SELECT_DONE} AND ${RESTS_ON_MORE_THAN_PUSHES}`;
const WHAT_DONE_IS =
  'What got finished or moved forward, from what the user wrote, sent, edited, pushed and attended; written once a day is over.';

export interface DoneRow {
  local_date: string;
  thread_label: string;
  kind: string;
  title: string;
}

/** A label in parentheses only keeps the place of a thread. */
const entryText = ({ kind, title, thread_label }: DoneRow) =>
  markdownText(`${kind}: ${title}${thread_label.startsWith('(') ? '' : ` (${thread_label})`}`);

export function readDone(call: SoloCall, range: DayRange): DoneRow[] {
  const { db, userId } = call;
  return orElse([], () =>
    selectRows(db, `${selectDone(call)} AND ${IN_RANGE} ORDER BY local_date, rowid`, { userId, ...range }),
  );
}

export function doneSection(entries: readonly DoneRow[], range: DayRange): string {
  if (entries.length === 0) return '';
  const linesOf = (rows: readonly DoneRow[]) => rows.map((row) => `- ${entryText(row)}`);
  if (isOneDay(range)) return paragraphs('## Done', [WHAT_DONE_IS, ...linesOf(entries)]);
  const days = [...groupBy(entries, (entry) => entry.local_date)];
  return paragraphs('## Done', WHAT_DONE_IS, ...days.map(([day, rows]) => [`**${day}**`, ...linesOf(rows)]));
}

/** A day's Done list has told what happened; its blocks don't tell it a second time. */
export function withoutProseOnDoneDays<Row extends Block>(
  rows: readonly Row[],
  entries: readonly DoneRow[],
): Row[] {
  const days = new Set<string | null>(entries.map((entry) => entry.local_date));
  return rows.map((row) => (days.has(row.local_date) ? { ...row, description: null, evidence: null } : row));
}

/** The newest, in the order in which they happened. */
export function doneMatches(call: SoloCall, query: string, range: DayRange | null) {
  const { db, userId } = call;
  const sql = `${selectDone(call)} ${range ? `AND ${IN_RANGE}` : ''}
    AND (title LIKE @pattern ESCAPE '\\' OR thread_label LIKE @pattern ESCAPE '\\')
    ORDER BY local_date DESC, rowid DESC LIMIT ${SEARCH_MAX_DONE + 1}`;
  const rows = orElse([], () =>
    selectRows<DoneRow>(db, sql, { userId, pattern: containing(query), ...range }),
  );
  const lines = rows.slice(0, SEARCH_MAX_DONE).map((row) => `- ${row.local_date} ${entryText(row)}`);
  return { lines: lines.reverse(), truncated: rows.length > SEARCH_MAX_DONE };
}
