/** A file format: the pages' readers and the MCP tools query these tables too. */
import { messageOf } from '@workmosaic/shared';
import type { SqliteDatabase } from '../../storage/index.ts';
import { logAppError } from '../../utils/appErrorsLogger.ts';
import { LOOSE_DAY, PACK_STATEMENTS, PACKED_TABLES } from './packedDays.ts';

const TABLES = `${PACKED_TABLES}
  CREATE TABLE IF NOT EXISTS team_blocks (
    team_id TEXT NOT NULL, member_user_id TEXT NOT NULL, local_date TEXT NOT NULL, id TEXT NOT NULL,
    member_name TEXT NOT NULL, tz TEXT, title TEXT NOT NULL, start_ms INTEGER NOT NULL, end_ms INTEGER NOT NULL,
    active_minutes INTEGER NOT NULL, active_seconds INTEGER, description TEXT, surfaces TEXT, activity TEXT,
    staged_at TEXT NOT NULL, item_ref TEXT, item_key TEXT, item_url TEXT,
    PRIMARY KEY (member_user_id, local_date, id)
  );
  CREATE TABLE IF NOT EXISTS team_roster (
    member_user_id TEXT PRIMARY KEY, display_name TEXT, joined_at TEXT, last_staged_at TEXT, updated_at TEXT,
    setup TEXT
  );
  CREATE TABLE IF NOT EXISTS team_invites (
    id TEXT PRIMARY KEY, email TEXT NOT NULL, invited_at TEXT, emailed_at TEXT
  );
  CREATE TABLE IF NOT EXISTS team_work_items (
    team_id TEXT NOT NULL, member_user_id TEXT NOT NULL, ref TEXT NOT NULL, source TEXT, key TEXT NOT NULL,
    url TEXT, title TEXT, status TEXT, status_cat TEXT, resolved_at INTEGER, staged_at TEXT NOT NULL,
    PRIMARY KEY (member_user_id, ref)
  );
  CREATE TABLE IF NOT EXISTS team_days (
    team_id TEXT NOT NULL, member_user_id TEXT NOT NULL, local_date TEXT NOT NULL, tz TEXT, done_ready INTEGER,
    done TEXT, edits TEXT, staged_at TEXT NOT NULL,
    PRIMARY KEY (member_user_id, local_date)
  );
  CREATE TABLE IF NOT EXISTS team_meta (
    id INTEGER PRIMARY KEY CHECK (id = 1), team_id TEXT, name TEXT, context TEXT, watermark TEXT
  );
  CREATE TABLE IF NOT EXISTS team_readers (user_id TEXT PRIMARY KEY);`;

const LATER_COLUMNS = [
  ['team_blocks', 'active_seconds', 'INTEGER'],
  ['team_blocks', 'item_ref', 'TEXT'],
  ['team_blocks', 'item_key', 'TEXT'],
  ['team_blocks', 'item_url', 'TEXT'],
  ['team_roster', 'setup', 'TEXT'],
  ['team_days', 'edits', 'TEXT'],
] as const;

const LEGACY_TABLES = [
  'team_day_edits',
  'team_info',
  'team_context',
  'ingest_watermark',
  'team_member_state',
];

export function migrateTeamStore(db: SqliteDatabase): void {
  db.exec(TABLES);
  const hasColumn = db.prepare('SELECT 1 FROM pragma_table_info(?) WHERE name = ?');
  for (const [table, column, type] of LATER_COLUMNS) {
    if (!hasColumn.get(table, column)) db.exec(`ALTER TABLE ${table} ADD COLUMN ${column} ${type}`);
  }
  try {
    db.transaction(foldLegacyTables)(db);
  } catch (error) {
    // The old tables stay, and the next opening tries again.
    logAppError('team_store_fold_failed', { message: messageOf(error) });
  }
}

/** Moves an earlier version's tables into today's. What was written there since a failed try is newer, and stays. */
function foldLegacyTables(db: SqliteDatabase): void {
  const hasTable = db.prepare("SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ?");
  const found = LEGACY_TABLES.filter((table) => hasTable.get(table));
  if (found.length === 0) return;
  if (found.includes('team_day_edits')) {
    db.exec(`
      INSERT INTO team_days (team_id, member_user_id, local_date, tz, edits, staged_at)
      SELECT team_id, member_user_id, local_date,
        (SELECT tz FROM team_blocks WHERE member_user_id = old.member_user_id AND local_date = old.local_date),
        "groups", staged_at
      FROM team_day_edits AS old WHERE true
      ON CONFLICT DO UPDATE SET edits = excluded.edits WHERE excluded.staged_at >= team_days.staged_at`);
  }
  const firstValue = (column: string, table: string, condition = 'true') =>
    found.includes(table) ? `(SELECT ${column} FROM ${table} WHERE ${condition} LIMIT 1)` : 'NULL';
  const teamId = firstValue('team_id', 'team_info');
  db.exec(`
    INSERT OR IGNORE INTO team_meta VALUES (
      1, ${teamId}, ${firstValue('name', 'team_info')}, ${firstValue('context', 'team_context')},
      ${firstValue('watermark', 'ingest_watermark', `team_id = ${teamId}`)})`);
  for (const table of found) db.exec(`DROP TABLE ${table}`);
}

const setMeta = (...columns: string[]) => `
  INSERT INTO team_meta (id, ${columns.join(', ')}) VALUES (1${', ?'.repeat(columns.length)})
  ON CONFLICT DO UPDATE SET ${columns.map((column) => `${column} = excluded.${column}`).join(', ')}`;

export const TEAM_STATEMENTS = {
  ...PACK_STATEMENTS,
  insertLooseBlock: `
    INSERT INTO team_blocks (
      team_id, member_user_id, local_date, id, member_name, tz, title, start_ms, end_ms, active_minutes,
      active_seconds, description, surfaces, activity, staged_at, item_ref, item_key, item_url
    ) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
  looseDay: 'SELECT member_user_id, local_date FROM team_blocks WHERE local_date < ? LIMIT 1',
  looseBlocks: LOOSE_DAY,
  deleteLooseBlocks: 'DELETE FROM team_blocks WHERE member_user_id = ? AND local_date = ?',
  replaceDay: `
    INSERT OR REPLACE INTO team_days (team_id, member_user_id, local_date, tz, done_ready, done, edits, staged_at)
    VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
  insertUnreadDay: `
    INSERT OR IGNORE INTO team_days (team_id, member_user_id, local_date, done_ready, staged_at)
    VALUES (?, ?, ?, 0, ?)`,
  deleteTickets: 'DELETE FROM team_work_items WHERE member_user_id = ?',
  insertTicket: `
    INSERT OR REPLACE INTO team_work_items (
      team_id, member_user_id, ref, source, key, url, title, status, status_cat, resolved_at, staged_at
    ) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
  deleteRoster: 'DELETE FROM team_roster',
  insertMember: `
    INSERT INTO team_roster (member_user_id, display_name, joined_at, last_staged_at, updated_at, setup)
    VALUES (?, ?, ?, ?, ?, ?)`,
  deleteInvites: 'DELETE FROM team_invites',
  insertInvite: 'INSERT INTO team_invites (id, email, invited_at, emailed_at) VALUES (?, ?, ?, ?)',
  addReader: 'INSERT OR IGNORE INTO team_readers VALUES (?)',
  removeOtherReaders: 'DELETE FROM team_readers WHERE user_id <> ?',
  setContext: setMeta('context'),
  setInfo: setMeta('team_id', 'name'),
  setWatermark: setMeta('watermark'),
  meta: 'SELECT * FROM team_meta',
  roster: 'SELECT * FROM team_roster ORDER BY joined_at',
  invites: 'SELECT * FROM team_invites ORDER BY invited_at',
  tickets: 'SELECT * FROM team_work_items ORDER BY member_user_id, ref',
  memberDays: `
    SELECT member_user_id, local_date, tz, staged_at, done_ready, done, EXISTS (
      SELECT 1 FROM packed_days WHERE member_user_id = day.member_user_id AND local_date = day.local_date
    ) OR EXISTS (
      SELECT 1 FROM team_blocks WHERE member_user_id = day.member_user_id AND local_date = day.local_date
    ) AS has_blocks
    FROM team_days AS day WHERE member_user_id IN (SELECT value FROM json_each(?)) AND local_date >= ?
    ORDER BY member_user_id, local_date`,
  newestDay: `
    SELECT max(staged_at) AS staged_at, (
      SELECT tz FROM team_days WHERE member_user_id = @member AND tz IS NOT NULL ORDER BY local_date DESC
    ) AS tz
    FROM team_days WHERE member_user_id = @member`,
} as const;
