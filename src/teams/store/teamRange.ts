import { type DayRange, failed, type Outcome } from '@workmosaic/shared';
import type { PendingInvite, SetupReport, TeamRange } from '../../bridge/channels/teams.ts';
import { parseJson, type SqliteDatabase } from '../../storage/index.ts';
import { memberState } from '../member/memberSetup.ts';
import { parseBlock, type StoredBlock } from './adaptTeamRow.ts';
import { rangeFault, readTeamFile, tryTeamFile } from './readTeamFile.ts';
import { TEAM_STATEMENTS } from './teamSchema.ts';
import type { StoredMember } from './teamStore.ts';

export const TEAM_RANGE_CAP_DAYS = 31;

/** Steps from member to member along the key, so that it costs the same after years as on the first day. */
const NEWEST_DAYS = `
  WITH RECURSIVE members (id) AS (
    SELECT min(member_user_id) FROM team_blocks
    UNION ALL
    SELECT (SELECT min(member_user_id) FROM team_blocks WHERE member_user_id > members.id) FROM members
    WHERE members.id IS NOT NULL
  )
  SELECT members.id, (SELECT max(local_date) FROM team_blocks WHERE member_user_id = members.id) FROM members
  WHERE members.id IS NOT NULL`;

/** By member, in the order of their ids. */
const newestDays = (db: SqliteDatabase) => new Map(db.prepare<[], [string, string]>(NEWEST_DAYS).raw().all());

/** By member, the newest day with blocks. */
export const readBlocksThrough = (file: string): Map<string, string> =>
  tryTeamFile(file, newestDays) ?? new Map();

export const readTeamName = (file: string): string | null =>
  tryTeamFile(file, (db) => db.prepare<[], string>('SELECT name FROM team_meta').pluck().get() ?? null);

/** No store is the ordinary state of a new team; one that can't be read is a failure, never an empty team. */
export function readTeamRange(file: string, range: DayRange, nowMs: number): Outcome<TeamRange> {
  const fault = rangeFault(range, TEAM_RANGE_CAP_DAYS);
  if (fault) return failed(fault);
  try {
    const found = readTeamFile(file, (db) => readRange(db, range, nowMs));
    return { success: true, blocks: [], roster: [], invites: [], range, ingestedThrough: null, ...found };
  } catch (error) {
    return failed(error);
  }
}

function readRange(db: SqliteDatabase, { fromDate, toDate }: DayRange, nowMs: number) {
  const through = newestDays(db);
  const blocksOf = db.prepare<string[], StoredBlock>(`
    SELECT * FROM team_blocks WHERE member_user_id = ? AND local_date BETWEEN ? AND ?
    ORDER BY local_date, start_ms`);
  const roster = db.prepare<[], StoredMember>(TEAM_STATEMENTS.roster).all();
  return {
    blocks: [...through.keys()].flatMap((member) => blocksOf.all(member, fromDate, toDate).map(parseBlock)),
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
