import { type DayRange, orElse } from '@workmosaic/shared';
import type { TaskEventRow } from '../../../bridge/storeRows.ts';
import { toShownRow } from '../../../stats/index.ts';
import { mentions } from '../blocks.ts';
import { HAS_NAMED_STRETCH, namesOfBlocks } from '../namedStretches.ts';
import { IN_RANGE } from '../range.ts';
import { likeClauses, SEARCH_ROW_CAP, searchDocument } from '../search.ts';
import { selectRows } from '../sources.ts';
import { doneMatches } from './doneTexts.ts';
import { IS_OWN_LINK } from './soloReports.ts';
import type { SoloCall } from './soloStores.ts';

export function searchTasks(call: SoloCall, query: string, range: DayRange | null): string {
  const { db, userId } = call;
  const { condition, patterns } = likeClauses(query, ['title', 'description', 'evidence']);
  // Newest first, so that the cap cuts off old history and not recent work.
  const read = (where: string, limit: number, owner = 'user_id', more = {}) => {
    const sql = `SELECT * FROM task_events WHERE ${owner} = @userId ${range ? `AND ${IN_RANGE}` : ''} AND ${where}
      ORDER BY occurred_at DESC LIMIT ${limit}`;
    return selectRows(db, sql, { userId, query, ...range, ...patterns, ...more }).map(toShownRow);
  };
  const candidates = read(condition, SEARCH_ROW_CAP + 1);
  const q = query.toLowerCase();
  const byText = candidates
    .slice(0, SEARCH_ROW_CAP)
    .filter((row) => mentions([row.title, row.description, row.evidence], row.activity, q));
  const isLinked = `id IN (SELECT block_id FROM work_item_links WHERE ${IS_OWN_LINK}
    AND (item_key = @query COLLATE NOCASE OR item_ref = @query))`;
  // The plus keeps SQLite from walking the account's whole history for these few ids.
  const byTicket = orElse(() => read(isLinked, SEARCH_ROW_CAP, '+user_id'), []);
  const stretches = orElse(() => namedStretches(call, range), new Map<string, string>());
  const ids = JSON.stringify(
    [...stretches].flatMap(([id, name]) => (name.toLowerCase().includes(q) ? id : [])),
  );
  const byStretch = read('id IN (SELECT value FROM json_each(@ids))', SEARCH_ROW_CAP, '+user_id', { ids });
  const rows = [...new Map([...byText, ...byTicket, ...byStretch].map((row) => [row.id, row])).values()];

  const keys = orElse(() => linkedKeys(call, rows), new Map());
  const hits = rows.map((row) => ({
    ...row,
    group: `${row.session_id ?? row.title}|${row.local_date}`,
    item_key: keys.get(row.id),
    stretch: stretches.get(row.id),
  }));
  const truncated = candidates.length > SEARCH_ROW_CAP;
  return searchDocument({ query, range, hits, truncated, done: doneMatches(call, query, range) }, call);
}

function namedStretches({ db, userId }: SoloCall, range: DayRange | null): Map<string, string> {
  const sql = `SELECT edits FROM days WHERE user_id = @userId AND ${range ? IN_RANGE : 'true'} AND ${HAS_NAMED_STRETCH}`;
  const days = selectRows<{ edits: string }>(db, sql, { userId, ...range });
  return new Map(days.flatMap(({ edits }) => [...namesOfBlocks(edits)]));
}

function linkedKeys({ db, userId }: SoloCall, rows: readonly TaskEventRow[]): Map<string, string> {
  const sql = `SELECT block_id, item_key FROM work_item_links
    WHERE ${IS_OWN_LINK} AND block_id IN (SELECT value FROM json_each(@ids))`;
  const ids = JSON.stringify(rows.map(({ id }) => id));
  const links = selectRows<{ block_id: string; item_key: string }>(db, sql, { userId, ids });
  return new Map(links.map((link) => [link.block_id, link.item_key]));
}
