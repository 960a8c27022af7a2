import { existsSync } from 'node:fs';
import { type DayRange, daysBetweenKeys } from '@workmosaic/shared';
import { type SqliteDatabase, sqliteEngine } from '../../storage/index.ts';

const BUSY_TIMEOUT_MS = 3000;

export interface MemberDaysOfFile extends DayRange {
  file: string;
  memberUserId: string;
}

/** Reads a team's store while the loop may write it. Null where there is no file; throws when it can't be read. */
export function readTeamFile<Answer>(file: string, read: (db: SqliteDatabase) => Answer): Answer | null {
  if (!existsSync(file)) return null;
  const Engine = sqliteEngine();
  if (!Engine) throw new Error('sqlite_unavailable');
  const db = new Engine(file, { readonly: true, timeout: BUSY_TIMEOUT_MS });
  try {
    return read(db);
  } finally {
    db.close();
  }
}

/** Like `readTeamFile`, but null also for a store that can't be read. */
export function tryTeamFile<Answer>(file: string, read: (db: SqliteDatabase) => Answer): Answer | null {
  try {
    return readTeamFile(file, read);
  } catch {
    return null;
  }
}

/** Whether a store belongs to other accounts that use this computer. A store that names no reader is open to all. */
export function isAnotherAccounts(file: string, userId: string | undefined): boolean {
  const readers =
    tryTeamFile(file, (db) => db.prepare('SELECT user_id FROM team_readers').pluck().all()) ?? [];
  return readers.length > 0 && !readers.includes(userId);
}

export const isDayKey = (text: unknown): text is string =>
  typeof text === 'string' && /^\d{4}-\d\d-\d\d$/.test(text) && !Number.isNaN(Date.parse(text));

export function rangeFault({ fromDate, toDate }: DayRange, maxDays: number): string | null {
  if (!isDayKey(fromDate) || !isDayKey(toDate)) return 'bad_date';
  if (fromDate > toDate) return 'bad_range';
  return daysBetweenKeys(fromDate, toDate) + 1 > maxDays ? 'range_too_large' : null;
}
