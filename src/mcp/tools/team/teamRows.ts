import { activeSecondsOf, type DayRange, isRecord, orElse, parseJson, rowExtent } from '@workmosaic/shared';
import type { ExportedDoneEntry } from '../../../done/index.ts';
import type { SqliteDatabase } from '../../../storage/index.ts';
import {
  adaptTeamRow,
  BLOCKS_OF_DAY,
  type DayScope,
  hasPackedDays,
  type StoredDays,
} from '../../../teams/index.ts';
import { IN_RANGE } from '../range.ts';
import { columnsOf, type Moment, selectRows, selectValues } from '../sources.ts';
import { renderTickets, type SyncedItem, untouchedSince } from '../tickets.ts';
import type { Members } from './members.ts';

/** What one tool call about one team reads. */
export interface TeamCall extends Moment {
  db: SqliteDatabase;
  days: StoredDays;
  members: Members;
}

export type MemberBlock = ReturnType<typeof adaptTeamRow>;

export const scopeCondition = ({ memberId, fromDate }: DayScope) =>
  `${memberId ? 'member_user_id = @memberId' : 'true'} AND ${fromDate ? IN_RANGE : 'true'}`;

/** The blocks in the order of their days, and within a day of their start. */
export const readBlocks = ({ days }: TeamCall, scope: DayScope): MemberBlock[] =>
  [...days.each(scope)].flatMap((day) => day.map(adaptTeamRow));

export const linksAvailable = (db: SqliteDatabase) =>
  columnsOf(db, 'team_blocks').includes('item_ref') && columnsOf(db, 'team_work_items').length > 0;

export type DoneByDay = Map<string, ExportedDoneEntry[]>;

/** What got done, by member id and day; the days ascend. */
export function teamDone(db: SqliteDatabase, scope: DayScope): Map<string, DoneByDay> {
  const sql = `SELECT member_user_id AS id, local_date AS day, done FROM team_days WHERE ${scopeCondition(scope)} ORDER BY day`;
  const byMember = new Map<string, DoneByDay>();
  for (const { id, day, done } of orElse(() => selectRows<Record<string, string>>(db, sql, scope), [])) {
    const parsed = parseJson(done);
    const entries = Array.isArray(parsed) ? (parsed.filter(isRecord) as unknown as ExportedDoneEntry[]) : [];
    if (entries.length > 0) byMember.set(id, (byMember.get(id) ?? new Map()).set(day, entries));
  }
  return byMember;
}

/**
 * The tickets of one member or of the whole team. Only the team's section names the members, and the tickets that
 * nobody has worked on lately.
 */
export function teamTicketsSection(
  call: TeamCall,
  blocks: readonly MemberBlock[],
  scope: DayScope & DayRange,
): string {
  const { db, members, tz } = call;
  const { memberId } = scope;
  if (!linksAvailable(db)) return '';
  const linked = blocks.flatMap((block) => {
    const { item_ref, item_key, item_url, member_user_id: id } = block;
    if (!item_ref) return [];
    const member_name = memberId ? undefined : members.nameFor(id);
    const time = { ...rowExtent(block), sec: activeSecondsOf(block) };
    return { item_ref, item_key, item_url, member_name, group_key: `${id}|${block.local_date}`, ...time };
  });
  // Several members may have sent the same ticket. The newest copy comes last, and replaces the others.
  const itemsSql = `SELECT * FROM team_work_items WHERE ${scopeCondition({ memberId })} ORDER BY staged_at`;
  const recentSql = `SELECT item_ref FROM team_blocks WHERE local_date >= @since ${
    hasPackedDays(db)
      ? `UNION SELECT item_ref FROM packed_days JOIN ${BLOCKS_OF_DAY} WHERE local_date >= @since`
      : ''
  }`;
  return orElse(
    () =>
      renderTickets({
        rows: linked.sort((a, b) => a.start - b.start),
        items: selectRows<SyncedItem>(db, itemsSql, scope),
        range: scope,
        tz,
        unit: 'day',
        recentRefs: memberId ? undefined : selectValues(db, recentSql, { since: untouchedSince(call) }),
      }),
    '',
  );
}
