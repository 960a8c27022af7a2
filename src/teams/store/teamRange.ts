import { setImmediate as nextTurn } from 'node:timers/promises';
import { failed, type Outcome } from '@workmosaic/shared';
import type {
  PendingInvite,
  SetupReport,
  TeamBlockRow,
  TeamRange,
  TeamRangeRequest,
} from '../../bridge/channels/teams.ts';
import { parseJson, type SqliteDatabase } from '../../storage/index.ts';
import { memberState } from '../member/memberSetup.ts';
import { parseBlock, type StoredBlock } from './adaptTeamRow.ts';
import { rangeFault, readTeamFile, tryTeamFile } from './readTeamFile.ts';
import { TEAM_STATEMENTS } from './teamSchema.ts';
import type { StoredMember } from './teamStore.ts';

export const TEAM_RANGE_CAP_DAYS = 31;
/** Everything else that the program does waits while a part is read, and again while it is sent to a page. */
export const BLOCKS_A_PART = 250;

/** Steps from member to member along the key, so that it costs the same after years as on the first day. */
const NEWEST_DAYS = `
  WITH RECURSIVE members (id) AS (
    SELECT min(member_user_id) FROM team_blocks WHERE member_user_id >= ?
    UNION ALL
    SELECT (SELECT min(member_user_id) FROM team_blocks WHERE member_user_id > members.id) FROM members
    WHERE members.id IS NOT NULL
  )
  SELECT members.id, (SELECT max(local_date) FROM team_blocks WHERE member_user_id = members.id) FROM members
  WHERE members.id IS NOT NULL`;

/** By member, in the order of their ids. */
const newestDays = (db: SqliteDatabase, fromMember = '') =>
  new Map(db.prepare<[string], [string, string]>(NEWEST_DAYS).raw().all(fromMember));

/** By member, the newest day with blocks. */
export const readBlocksThrough = (file: string): Map<string, string> =>
  tryTeamFile(file, (db) => newestDays(db)) ?? new Map();

export const readTeamName = (file: string): string | null =>
  tryTeamFile(file, (db) => db.prepare<[], string>('SELECT name FROM team_meta').pluck().get() ?? null);

/**
 * No store is the ordinary state of a new team; one that can't be read is a failure, never an empty team. The file is
 * opened anew for each part, because Windows removes no file that is open, and a wipe may come between two parts.
 * Nothing is torn by that: a member's day is written whole and read whole.
 */
export async function readTeamRange(
  file: string,
  request: TeamRangeRequest,
  nowMs: number,
): Promise<Outcome<TeamRange>> {
  const { fromDate, toDate, from } = request;
  const range = { fromDate, toDate };
  const fault = rangeFault(range, TEAM_RANGE_CAP_DAYS);
  if (fault) return failed(fault);
  const readFrom = (place: TeamRangeRequest['from']): TeamRange => ({
    ...{ blocks: [], roster: [], invites: [], range, ingestedThrough: null },
    ...readTeamFile(file, (db) => readPart(db, { ...request, from: place }, nowMs)),
  });
  try {
    let part = readFrom(from);
    if (from !== undefined) return { success: true, ...part };
    const parts = [part.blocks];
    while (part.next) {
      await nextTurn();
      part = readFrom(part.next);
      parts.push(part.blocks);
    }
    return { success: true, ...part, blocks: parts.flat() };
  } catch (error) {
    return failed(error);
  }
}

/** The team's people come with the last part. */
function readPart(
  db: SqliteDatabase,
  { fromDate, toDate, memberUserId, from }: TeamRangeRequest,
  nowMs: number,
): Partial<TeamRange> {
  const blocksOf = db.prepare<string[], StoredBlock>(`
    SELECT * FROM team_blocks WHERE member_user_id = ? AND local_date BETWEEN ? AND ?
    ORDER BY local_date, start_ms`);
  const blocks: TeamBlockRow[] = [];
  for (const member of memberUserId ? [memberUserId] : newestDays(db, from?.memberUserId).keys()) {
    const firstDate = member === from?.memberUserId ? from.localDate : fromDate;
    for (const row of blocksOf.iterate(member, firstDate, toDate)) {
      const last = blocks.at(-1);
      const beginsDay = last?.member_user_id !== member || last.local_date !== row.local_date;
      if (beginsDay && blocks.length >= BLOCKS_A_PART) {
        return { blocks, next: { memberUserId: member, localDate: row.local_date } };
      }
      blocks.push(parseBlock(row));
    }
  }
  return { blocks, ...readPeople(db, nowMs) };
}

function readPeople(db: SqliteDatabase, nowMs: number) {
  const through = newestDays(db);
  const roster = db.prepare<[], StoredMember>(TEAM_STATEMENTS.roster).all();
  return {
    roster: roster.map((member) => {
      const setup = parseJson(member.setup) as SetupReport | null;
      const blocks_through = through.get(member.member_user_id) ?? null;
      return { ...member, setup, ...memberState(setup, member.last_staged_at, nowMs), blocks_through };
    }),
    invites: readInvites(db),
    ingestedThrough: [...through.values()].sort().at(-1) ?? null,
  };
}

function readInvites(db: SqliteDatabase): PendingInvite[] {
  try {
    return db.prepare<[], PendingInvite>(TEAM_STATEMENTS.invites).all();
  } catch {
    // A file from before invitations.
    return [];
  }
}
