import { orElse } from '@workmosaic/shared';
import type { TeamBlockRow } from '../../../bridge/channels/teams.ts';
import { adaptTeamRow, BLOCKS_OF_DAY, type DayOfMember, type DayScope } from '../../../teams/index.ts';
import { mentions } from '../blocks.ts';
import { HAS_NAMED_STRETCH, namesOfBlocks } from '../namedStretches.ts';
import { type Hit, likeClauses, SEARCH_ROW_CAP, searchDocument, searchRangeOf } from '../search.ts';
import { contains, selectRows } from '../sources.ts';
import { isPresent, type ToolArguments } from '../toolReply.ts';
import { scopeCondition, type TeamCall } from './teamRows.ts';

const IS_TICKET = '(item_key = @query COLLATE NOCASE OR item_ref = @query)';

const keyOf = (day: DayOfMember) => `${day.member_user_id}|${day.local_date}`;

/** By day, and there by the ids of the blocks, what the members called their stretches. */
type Stretches = ReadonlyMap<string, ReadonlyMap<string, string>>;

function namedStretches({ db }: TeamCall, scope: DayScope): Stretches {
  const sql = `SELECT member_user_id, local_date, edits FROM team_days WHERE ${scopeCondition(scope)} AND ${HAS_NAMED_STRETCH}`;
  const days = orElse(() => selectRows<DayOfMember & { edits: string }>(db, sql, scope), []);
  return new Map(days.map((day) => [keyOf(day), namesOfBlocks(day.edits)]));
}

/** The days, newest first, on which the query may be found: in a column, or in the texts that are packed. */
function* daysMentioning(
  { db, days }: TeamCall,
  query: string,
  scope: DayScope,
  stretches: Stretches,
): Generator<DayOfMember> {
  const { forms, condition, patterns } = likeClauses(query, ['title', 'description']);
  const select = (from: string, where: string) => {
    const sql = `SELECT DISTINCT member_user_id, local_date FROM ${from} WHERE ${scopeCondition(scope)} AND ${where}`;
    // A file from an older version may lack the table or the columns.
    return orElse(() => selectRows<DayOfMember>(db, sql, { ...scope, ...patterns, query }), []).map(keyOf);
  };
  const packed = `packed_days JOIN ${BLOCKS_OF_DAY}`;
  const found = new Set([
    ...select('team_blocks', condition),
    ...select('team_blocks', IS_TICKET),
    ...[...stretches].flatMap(([key, names]) =>
      mentions([...names.values()], [], query.toLowerCase()) ? key : [],
    ),
    ...select(packed, `(${contains(['title'], [query]).condition} OR ${IS_TICKET})`),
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
  const stretches = namedStretches(call, scope);
  const stretchOf = (row: TeamBlockRow) => stretches.get(keyOf(row))?.get(row.id);
  const isHit = (row: TeamBlockRow) =>
    row.item_key?.toLowerCase() === q ||
    row.item_ref === query ||
    mentions([row.title, row.description, stretchOf(row)], row.activity, q);

  const hits: Hit[] = [];
  let truncated = false;
  // Newest first, so that the cap cuts off old history and not recent work.
  for (const day of daysMentioning(call, query, scope, stretches)) {
    truncated = hits.length >= SEARCH_ROW_CAP;
    if (truncated) break;
    for (const row of days.read(day).filter(isHit)) {
      hits.push({
        ...adaptTeamRow(row),
        group: `${row.member_user_id}|${row.local_date}|${row.title}`,
        who: members.nameFor(row.member_user_id),
        stretch: stretchOf(row),
      });
    }
  }
  return searchDocument({ query, range, hits, truncated }, call);
}
