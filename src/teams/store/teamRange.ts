import { setImmediate as nextTurn } from 'node:timers/promises';
import { failed, type Outcome, parseJson } from '@workmosaic/shared';
import type {
  PendingInvite,
  SetupReport,
  TeamBlockRow,
  TeamRange,
  TeamRangeRequest,
} from '../../bridge/channels/teams.ts';
import type { SqliteDatabase } from '../../storage/index.ts';
import { memberState } from '../member/memberSetup.ts';
import { type StoredDays, storedDays } from './packedDays.ts';
import { rangeFault, readTeamFile, tryTeamFile } from './readTeamFile.ts';
import { TEAM_STATEMENTS } from './teamSchema.ts';
import type { StoredMember } from './teamStore.ts';

export const TEAM_RANGE_CAP_DAYS = 31;
/** Everything else that the program does waits while a part is read, and again while it is sent to a page. */
export const BLOCKS_A_PART = 250;

/** By member, the newest day with blocks. */
export const readBlocksThrough = (file: string): Map<string, string> =>
  tryTeamFile(file, (db) => storedDays(db).newest()) ?? new Map();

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
  const days = storedDays(db);
  const blocks: TeamBlockRow[] = [];
  for (const member of memberUserId ? [memberUserId] : days.newest(from?.memberUserId).keys()) {
    const firstDate = member === from?.memberUserId ? from.localDate : fromDate;
    for (const day of days.each({ memberId: member, fromDate: firstDate, toDate })) {
      if (blocks.length >= BLOCKS_A_PART) {
        return { blocks, next: { memberUserId: member, localDate: day[0].local_date } };
      }
      blocks.push(...day);
    }
  }
  return { blocks, ...readPeople(db, days, nowMs) };
}

function readPeople(db: SqliteDatabase, days: StoredDays, nowMs: number) {
  const through = days.newest();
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
