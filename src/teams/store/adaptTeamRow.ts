import { parseJson } from '@workmosaic/shared';
import type { TeamBlockRow } from '../../bridge/channels/teams.ts';
import type { ActivityItem } from '../../bridge/storeRows.ts';

/** A row of `team_blocks` as SQLite gives it. */
export type StoredBlock = Omit<TeamBlockRow, 'surfaces' | 'activity'> & {
  surfaces: unknown;
  activity: unknown;
};

const parseColumn = (column: unknown): unknown =>
  typeof column === 'string' ? parseJson(column) : (column ?? null);

/** Changes the row in place, because a range has many thousands of rows. */
export function parseBlock(row: StoredBlock): TeamBlockRow {
  row.surfaces = parseColumn(row.surfaces);
  row.activity = parseColumn(row.activity);
  return row as TeamBlockRow;
}

/** A block's id is unique within its day only. */
export const teamRowId = (localDate: string, blockId: string): string => `${localDate}:${blockId}`;

/**
 * A member's block as a timeline row, so that the code for the person's own rows works for members' days too. Built in
 * one go, because a team's month has a hundred thousand of them.
 */
export function adaptTeamRow(row: StoredBlock) {
  const start = new Date(row.start_ms).toISOString();
  return {
    id: teamRowId(row.local_date, row.id),
    occurred_at: start,
    inference_window: `[${start},${new Date(row.end_ms).toISOString()})`,
    duration_minutes: row.active_minutes,
    active_seconds: row.active_seconds ?? undefined,
    title: row.title,
    description: row.description,
    local_date: row.local_date,
    evidence: null,
    settled: 1,
    surfaces: parseColumn(row.surfaces) as string[] | null,
    activity: parseColumn(row.activity) as ActivityItem[] | null,
    member_user_id: row.member_user_id,
    tz: row.tz,
    item_ref: row.item_ref,
    item_key: row.item_key,
    item_url: row.item_url,
  };
}
