import { orElse } from '@workmosaic/shared';
import type { TeamBlockRow } from '../../../bridge/channels/teams.ts';
import { adaptTeamRow, BLOCKS_OF_DAY, type DayOfMember, type DayScope } from '../../../teams/index.ts';
import { mentions } from '../blocks.ts';
import { type Hit, likeClauses, SEARCH_ROW_CAP, searchDocument, searchRangeOf } from '../search.ts';
import { selectRows } from '../sources.ts';
import { isPresent, type ToolArguments } from '../toolReply.ts';
import { scopeCondition, type TeamCall } from './teamRows.ts';

const IS_TICKET = '(item_key = @query COLLATE NOCASE OR item_ref = @query)';

/** The days, newest first, on which the query may be found: in a column, or in the texts that are packed. */
function* daysMentioning({ db, days }: TeamCall, query: string, scope: DayScope): Generator<DayOfMember> {
  const { forms, condition, patterns } = likeClauses(query, ['title', 'description']);
  const keyOf = (day: DayOfMember) => `${day.member_user_id}|${day.local_date}`;
  const select = (from: string, where: string) => {
    const sql = `SELECT DISTINCT member_user_id, local_date FROM ${from} WHERE ${scopeCondition(scope)} AND ${where}`;
    // A file from an older version may lack the table or the columns.
    return orElse(() => selectRows<DayOfMember>(db, sql, { ...scope, ...patterns, query }), []).map(keyOf);
  };
  const packed = `packed_days JOIN ${BLOCKS_OF_DAY}`;
  const found = new Set([
    ...select('team_blocks', condition),
    ...select('team_blocks', IS_TICKET),
    ...select(packed, `(title LIKE @form0 ESCAPE '\\' OR ${IS_TICKET})`),
  ]);
  const texts = forms.map((form) => form.toLowerCase());
  for (const day of days.list(scope).toReversed())
    if (found.has(keyOf(day)) || days.packsMention(day, texts)) yield day;
}

/** Team blocks have no session id, so a member's blocks of one day with the same title are grouped in its place. */
export function searchTeam(call: TeamCall, query: string, args: ToolArguments): string {
  const { members, days } = call;
  const range = searchRangeOf(args, call.today);
  const scope = {
    ...range,
    memberId: isPresent(args.member) ? members.resolveMember(args.member) : undefined,
  };
  const q = query.toLowerCase();
  const isHit = (row: TeamBlockRow) =>
    row.item_key?.toLowerCase() === q ||
    row.item_ref === query ||
    mentions([row.title, row.description], row.activity, q);

  const hits: Hit[] = [];
  let truncated = false;
  // Newest first, so that the cap cuts off old history and not recent work.
  for (const day of daysMentioning(call, query, scope)) {
    truncated = hits.length >= SEARCH_ROW_CAP;
    if (truncated) break;
    for (const row of days.read(day).filter(isHit)) {
      hits.push({
        ...adaptTeamRow(row),
        group: `${row.member_user_id}|${row.local_date}|${row.title}`,
        who: members.nameFor(row.member_user_id),
      });
    }
  }
  return searchDocument({ query, range, hits, truncated }, call);
}
