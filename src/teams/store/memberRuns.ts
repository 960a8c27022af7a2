import { listOf, messageOf, parseJson, recordsOf } from '@workmosaic/shared';
import type { DayRun, RunsForRange } from '../../bridge/channels/timeline.ts';
import type { StretchGroup } from '../../bridge/storeRows.ts';
import {
  calendarRuns,
  DayRunsMemo,
  RUN_BAND_MIN_ACTIVE_SEC,
  RUNS_RANGE_MAX_DAYS,
  toDayRun,
} from '../../stats/index.ts';
import type { SqliteDatabase } from '../../storage/index.ts';
import { adaptTeamRow, teamRowId } from './adaptTeamRow.ts';
import { storedDays } from './packedDays.ts';
import { type MemberDaysOfFile, rangeFault, readTeamFile } from './readTeamFile.ts';

const runsMemo = new DayRunsMemo<DayRun[]>();

export const noRuns = (): RunsForRange => ({
  days: {},
  edits: {},
  bandMinActiveSec: RUN_BAND_MIN_ACTIVE_SEC,
});

/** A member's runs, in the form of the person's own, so that one calendar draws both. */
export function readMemberRuns(wanted: MemberDaysOfFile): RunsForRange {
  if (rangeFault(wanted, RUNS_RANGE_MAX_DAYS)) return noRuns();
  try {
    const found = readTeamFile(wanted.file, (db) => ({
      days: readRuns(db, wanted),
      edits: readEdits(db, wanted),
    }));
    return { ...noRuns(), ...found };
  } catch (error) {
    console.error('[memberRuns] failed:', messageOf(error));
    return noRuns();
  }
}

function readRuns(db: SqliteDatabase, { memberUserId, fromDate, toDate }: MemberDaysOfFile) {
  const days: RunsForRange['days'] = {};
  for (const blocks of storedDays(db).each({ memberId: memberUserId, fromDate, toDate })) {
    const dayRows = blocks.map(adaptTeamRow);
    const day = blocks[0].local_date;
    try {
      days[day] = runsMemo.resolve(`team:${memberUserId}:${day}`, dayRows, () =>
        calendarRuns(dayRows).runs.map(toDayRun),
      );
    } catch {
      console.error(`[memberRuns] collapse failed for ${day}`);
    }
  }
  return days;
}

function readEdits(db: SqliteDatabase, { memberUserId, fromDate, toDate }: MemberDaysOfFile) {
  const edits: Record<string, StretchGroup[]> = {};
  try {
    const days = db
      .prepare<string[], { local_date: string; edits: string }>(`
        SELECT local_date, edits FROM team_days
        WHERE member_user_id = ? AND local_date BETWEEN ? AND ? AND edits IS NOT NULL`)
      .all(memberUserId, fromDate, toDate);
    for (const { local_date: day, edits: stored } of days) {
      const groups = recordsOf(parseJson(stored)).map(({ name, userNamed, rowIds }) => ({
        name: String(name),
        userNamed: userNamed === true,
        rowIds: listOf(rowIds).map((id) => teamRowId(day, String(id))),
      }));
      if (groups.length > 0) edits[day] = groups;
    }
  } catch {
    // A store of an earlier version has no column `edits`.
  }
  return edits;
}
