import { listOf, parseJson } from '@workmosaic/shared';
import type { BundleDoneEntry, MemberDone } from '../../bridge/channels/teams.ts';
import { type MemberDaysOfFile, rangeFault, readTeamFile } from './readTeamFile.ts';

export const MEMBER_DONE_MAX_DAYS = 31;

/** The days on which a member got something done, and those still to be listed, oldest first. Throws when the store can't be read. */
export function readMemberDone(wanted: MemberDaysOfFile): MemberDone {
  if (rangeFault(wanted, MEMBER_DONE_MAX_DAYS)) return { days: [], pending: [] };
  const stored = readTeamFile(wanted.file, (db) =>
    db
      .prepare<string[], { local_date: string; done: string | null; done_ready: number | null }>(`
        SELECT local_date, done, done_ready FROM team_days WHERE member_user_id = ? AND local_date BETWEEN ? AND ?
        ORDER BY local_date`)
      .all(wanted.memberUserId, wanted.fromDate, wanted.toDate),
  );
  const days = listOf(stored).map(({ local_date, done }) => ({
    local_date,
    done: listOf(parseJson(done)) as BundleDoneEntry[],
  }));
  return {
    days: days.filter(({ done }) => done.length > 0),
    // A null comes from a program that never tells.
    pending: listOf(stored).flatMap(({ local_date, done_ready }) => (done_ready === 0 ? local_date : [])),
  };
}
