import { createHash } from 'node:crypto';
import { listOf, shiftDateKey } from '@workmosaic/shared';
import type { MembershipRecord } from '../../bridge/channels/teams.ts';
import type { DoneEntry, TaskEventStore } from '../../stats/index.ts';
import { parseJson, type SqliteDatabase } from '../../storage/index.ts';
import { WINDOW_DAYS } from './sharedDates.ts';

/** A person on a team, until they leave it. */
type Membership = Pick<MembershipRecord, 'team_id' | 'joined_at'> & { userId: string };

/** The ids of the blocks and entries that were shared of a day. Empty while no answer has confirmed them. */
export type SharedIds = ReadonlySet<string>;

const TABLE = 'team_shared_days';

/** Entries have no id that outlives a new reading of their day. */
export const entryId = ({ session_id, title }: Pick<DoneEntry, 'session_id' | 'title'>): string =>
  createHash('sha256')
    .update(JSON.stringify([session_id, title]))
    .digest('hex')
    .slice(0, 16);

function selectDays(db: SqliteDatabase, membership: string): { local_date: string; ids: string }[] {
  if (!db.prepare('SELECT 1 FROM sqlite_schema WHERE name = ?').get(TABLE)) return [];
  return db
    .prepare<[string], { local_date: string; ids: string }>(
      `SELECT local_date, ids FROM ${TABLE} WHERE membership = ?`,
    )
    .all(membership);
}

/**
 * What this computer has shared of a member's last days. It is kept in the timeline's own file, to be lost together
 * with it: a computer whose timeline is gone must not take its days back from the team. Null when it can't be read.
 */
export function readSharedDays(
  store: Pick<TaskEventStore, 'withHandle'> | null,
  { userId, team_id, joined_at }: Membership,
) {
  const membership = [userId, team_id, joined_at].join('|');
  const read = store?.withHandle((db) => selectDays(db, membership));
  if (!store || !read?.success) return null;
  const days = new Map(
    read.data.map(({ local_date, ids }) => [local_date, new Set(listOf(parseJson(ids)).map(String))]),
  );
  return {
    get: (date: string): SharedIds | undefined => days.get(date),

    /** Null for a day of which the team holds nothing from here. Answers whether it could be written. */
    remember: (date: string, ids: readonly string[] | null): boolean =>
      store.withHandle((db) => {
        db.exec(`CREATE TABLE IF NOT EXISTS ${TABLE} (
          membership TEXT NOT NULL, local_date TEXT NOT NULL, ids TEXT NOT NULL, PRIMARY KEY (membership, local_date)
        )`);
        db.prepare(`DELETE FROM ${TABLE} WHERE local_date < ?`).run(shiftDateKey(date, -WINDOW_DAYS));
        db.prepare(`DELETE FROM ${TABLE} WHERE membership = ? AND local_date = ?`).run(membership, date);
        if (ids)
          db.prepare(`INSERT INTO ${TABLE} VALUES (?, ?, ?)`).run(membership, date, JSON.stringify(ids));
      }).success,
  };
}
