import { MIXED_POOL_TITLE, MOSTLY_POOL_PREFIX, messageOf } from '@workmosaic/shared';
import type { SqliteDatabase } from '../storage/index.ts';
import { logAppError } from '../utils/appErrorsLogger.ts';
import { MOST_DAYS_TO_PUSH, NO_BLOCK_LABEL } from './doneDay.ts';
import { ensureLinkTables } from './linkTables.ts';

const DAYS_TO_PUSH = JSON.stringify([...Array(MOST_DAYS_TO_PUSH + 1).keys()]);
export const TASK_EVENTS_FILE = 'task-events.sqlite';

const DDL = `
  CREATE TABLE IF NOT EXISTS task_events (
    id TEXT PRIMARY KEY,
    user_id TEXT NOT NULL,
    occurred_at TEXT NOT NULL,
    title TEXT NOT NULL,
    duration_minutes INTEGER,
    active_seconds INTEGER,
    source TEXT NOT NULL,
    inference_window TEXT,
    session_id TEXT,
    local_date TEXT,
    surfaces TEXT,
    evidence TEXT,
    settled INTEGER NOT NULL DEFAULT 1
  );
  CREATE TABLE IF NOT EXISTS timeline_watermark (
    user_id TEXT PRIMARY KEY,
    watermark_ms INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS days (
    user_id TEXT NOT NULL,
    local_date TEXT NOT NULL,
    edits TEXT,
    edits_updated_at TEXT,
    done_completed_at TEXT,
    PRIMARY KEY (user_id, local_date)
  );
  CREATE TABLE IF NOT EXISTS done_runs (
    user_id TEXT NOT NULL,
    local_date TEXT NOT NULL,
    session_id TEXT NOT NULL,
    input_hash TEXT NOT NULL,
    prompt_version TEXT,
    model TEXT,
    ran_at TEXT NOT NULL,
    PRIMARY KEY (user_id, local_date, session_id)
  );
  CREATE TABLE IF NOT EXISTS done_entries (
    user_id TEXT NOT NULL,
    local_date TEXT NOT NULL,
    session_id TEXT NOT NULL,
    entry_id TEXT NOT NULL,
    thread_label TEXT NOT NULL,
    kind TEXT NOT NULL,
    title TEXT NOT NULL,
    evidence TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS done_entries_user_date_idx ON done_entries (user_id, local_date);
  CREATE INDEX IF NOT EXISTS task_events_user_occurred_idx ON task_events (user_id, occurred_at DESC);
  CREATE INDEX IF NOT EXISTS task_events_user_localdate_idx ON task_events (user_id, local_date);
  CREATE INDEX IF NOT EXISTS task_events_session_idx ON task_events (session_id);
`;

/** Brings a file of any earlier layout up to date, with all its rows. Harmless on a current one. */
export function migrateTaskEvents(db: SqliteDatabase): void {
  db.exec(DDL);
  addMissingColumns(db);
  ensureLinkTables(db);
  // Copies of typed lines from an older version: none may outlive the code that wrote them.
  db.exec(
    'DROP TABLE IF EXISTS row_actions; DROP TABLE IF EXISTS items; DROP TABLE IF EXISTS items_pass_input;',
  );
  try {
    foldDayTables(db);
  } catch (error) {
    // The old tables stay and the next start tries again; an empty timeline would be the greater loss.
    logAppError('task_store_fold_failed', { message: messageOf(error) });
  }
}

function addMissingColumns(db: SqliteDatabase): void {
  const columns = db.pragma('table_info(task_events)') as { name: string }[];
  const add = (name: string, type: string) => {
    if (!columns.some((column) => column.name === name)) {
      db.exec(`ALTER TABLE task_events ADD COLUMN ${name} ${type}`);
    }
  };
  add('evidence', 'TEXT');
  // History from before the column is final as it stands.
  add('settled', 'INTEGER NOT NULL DEFAULT 1');
  db.exec('CREATE INDEX IF NOT EXISTS task_events_user_settled_idx ON task_events (user_id, settled)');
  add('description', 'TEXT');
  add('activity', 'TEXT');
  add('active_seconds', 'INTEGER');
}

/**
 * Moves two older per-day tables into `days`. What `days` already holds wins: after a failed fold the program
 * went on writing there.
 */
export function foldDayTables(db: SqliteDatabase): void {
  const exists = db.prepare("SELECT 1 FROM sqlite_schema WHERE type = 'table' AND name = ?");
  const hasEdits = exists.get('day_edits') !== undefined;
  const hasDone = exists.get('done_days') !== undefined;
  if (!hasEdits && !hasDone) return;
  db.transaction(() => {
    if (hasEdits) {
      db.exec(`
        INSERT INTO days (user_id, local_date, edits, edits_updated_at)
          SELECT user_id, local_date, "groups", updated_at FROM day_edits WHERE true
          ON CONFLICT (user_id, local_date) DO UPDATE
          SET edits = excluded.edits, edits_updated_at = excluded.edits_updated_at WHERE edits IS NULL;
        DROP TABLE day_edits;
      `);
    }
    if (hasDone) {
      db.exec(`
        INSERT INTO days (user_id, local_date, done_completed_at)
          SELECT user_id, local_date, completed_at FROM done_days WHERE true
          ON CONFLICT (user_id, local_date) DO UPDATE
          SET done_completed_at = excluded.done_completed_at WHERE done_completed_at IS NULL;
        DROP TABLE done_days;
      `);
    }
  })();
}

/**
 * Finished work is listed under the task that took most of its session's time that day. A push may come of a task of the
 * days before, whose last day then counts. What was done without a block keeps its label.
 */
export const TASK_OF_DONE = `COALESCE((SELECT title FROM task_events AS row
  WHERE row.user_id = done_entries.user_id AND row.session_id = done_entries.session_id AND row.settled = 1
    AND row.local_date <= done_entries.local_date AND row.local_date >= iif(thread_label = '${NO_BLOCK_LABEL}',
      done_entries.local_date, date(done_entries.local_date, '-${MOST_DAYS_TO_PUSH} days'))
  GROUP BY local_date, title
  ORDER BY local_date DESC, SUM(COALESCE(active_seconds, duration_minutes * 60)) DESC, MIN(occurred_at) LIMIT 1
), thread_label)`;

export const TASK_EVENT_STATEMENTS = {
  insert: `INSERT INTO task_events (id, user_id, occurred_at, title, duration_minutes, active_seconds, source,
      inference_window, session_id, local_date, surfaces, evidence, settled)
    VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?) ON CONFLICT (id) DO NOTHING`,
  deleteRows: 'DELETE FROM task_events WHERE user_id = ?',
  deleteDoneEntries: 'DELETE FROM done_entries WHERE user_id = ?',
  deleteDoneRuns: 'DELETE FROM done_runs WHERE user_id = ?',
  deleteDays: 'DELETE FROM days WHERE user_id = ?',
  deleteTail: 'DELETE FROM task_events WHERE user_id = ? AND settled = 0',
  deleteDates: 'DELETE FROM task_events WHERE user_id = ? AND local_date IN (SELECT value FROM json_each(?))',
  deleteUserRow: "DELETE FROM task_events WHERE user_id = ? AND id = ? AND source = 'user'",

  watermark: 'SELECT watermark_ms FROM timeline_watermark WHERE user_id = ?',
  seedWatermark: `INSERT INTO timeline_watermark (user_id, watermark_ms) VALUES (?, ?)
    ON CONFLICT (user_id) DO NOTHING`,
  advanceWatermark: `UPDATE timeline_watermark SET watermark_ms = @watermarkMs
    WHERE user_id = @userId AND watermark_ms < @watermarkMs`,
  raiseWatermark: `INSERT INTO timeline_watermark (user_id, watermark_ms) VALUES (?, ?)
    ON CONFLICT (user_id) DO UPDATE SET watermark_ms = excluded.watermark_ms
    WHERE excluded.watermark_ms > watermark_ms`,
  setWatermark: 'UPDATE timeline_watermark SET watermark_ms = ? WHERE user_id = ?',
  newestFrozen: `SELECT occurred_at, inference_window, duration_minutes FROM task_events
    WHERE user_id = ? AND settled = 1 ORDER BY occurred_at DESC LIMIT 1`,
  frozenUntil: `SELECT occurred_at, inference_window, duration_minutes FROM task_events
    WHERE user_id = ? AND settled = 1 AND occurred_at <= ?`,

  // A plus keeps SQLite from an index that would lead it through the person's whole history.
  tail: 'SELECT * FROM task_events WHERE user_id = ? AND settled = 0 ORDER BY +occurred_at',
  undescribed: `SELECT * FROM task_events WHERE user_id = ? AND settled = 1 AND description IS NULL
    AND source = 'inferred' AND occurred_at >= ? ORDER BY occurred_at LIMIT ?`,
  settledSince: `SELECT * FROM task_events WHERE user_id = ? AND settled = 1 AND source = 'inferred'
    AND occurred_at >= ? ORDER BY occurred_at`,
  hotWindow: `SELECT * FROM task_events WHERE user_id = ? AND occurred_at >= ? AND occurred_at < ?
    ORDER BY occurred_at DESC LIMIT ?`,
  range: `SELECT * FROM task_events WHERE user_id = ? AND occurred_at >= ? AND occurred_at < ?
    ORDER BY occurred_at DESC`,
  page: 'SELECT * FROM task_events WHERE user_id = ? AND occurred_at < ? ORDER BY occurred_at DESC LIMIT ?',
  localDateRange: `SELECT * FROM task_events WHERE user_id = ? AND local_date >= ? AND local_date <= ?
    ORDER BY occurred_at`,
  dayBefore: 'SELECT MAX(local_date) AS day FROM task_events WHERE user_id = ? AND local_date < ?',
  named: `SELECT 1 FROM task_events WHERE user_id = @userId AND local_date = @localDate
    AND trim(title) COLLATE NOCASE IN (@title, '${MOSTLY_POOL_PREFIX}' || @title) LIMIT 1`,
  byIds: `SELECT * FROM task_events WHERE +user_id = ? AND id IN (SELECT value FROM json_each(?))
    ORDER BY +occurred_at`,
  countByLocalDate: `SELECT local_date, COUNT(*) AS total, SUM(settled = 0) AS unsettled FROM task_events
    WHERE user_id = ? AND local_date IS NOT NULL GROUP BY local_date ORDER BY local_date DESC LIMIT ?`,

  describe: `UPDATE task_events SET description = ?, activity = ?
    WHERE id = ? AND settled = 1 AND description IS NULL`,
  // A pool stays one, for its visits are found in another way.
  rename: `UPDATE task_events SET title =
      iif(title = '${MIXED_POOL_TITLE}' OR title GLOB '${MOSTLY_POOL_PREFIX}*', '${MOSTLY_POOL_PREFIX}', '') || ?
    WHERE +user_id = ? AND +settled = 1 AND source = 'inferred' AND id IN (SELECT value FROM json_each(?))`,
  relabelDone: `UPDATE done_entries SET thread_label = ${TASK_OF_DONE}
    WHERE user_id = ? AND (local_date, session_id) IN (
      SELECT date(local_date, later.value || ' days'), session_id FROM task_events, json_each('${DAYS_TO_PUSH}') AS later
      WHERE settled = 1 AND task_events.id IN (SELECT value FROM json_each(?)))`,

  writeDayEdit: `INSERT INTO days (user_id, local_date, edits, edits_updated_at) VALUES (?, ?, ?, ?)
    ON CONFLICT (user_id, local_date) DO UPDATE
    SET edits = excluded.edits, edits_updated_at = excluded.edits_updated_at`,
  dayEdit: `SELECT edits, edits_updated_at FROM days
    WHERE user_id = ? AND local_date = ? AND edits IS NOT NULL`,
  dayEdits: `SELECT local_date, edits FROM days
    WHERE user_id = ? AND local_date >= ? AND local_date <= ? AND edits IS NOT NULL ORDER BY local_date`,
  markDoneDay: `INSERT INTO days (user_id, local_date, done_completed_at) VALUES (?, ?, ?)
    ON CONFLICT (user_id, local_date) DO UPDATE
    SET done_completed_at = excluded.done_completed_at WHERE done_completed_at IS NULL`,
  doneDay: 'SELECT done_completed_at FROM days WHERE user_id = ? AND local_date = ?',
  doneEntries: `SELECT local_date, session_id, thread_label, kind, title, evidence FROM done_entries
    WHERE user_id = ? AND local_date >= ? AND local_date <= ? ORDER BY local_date, rowid`,
} as const;

export type TaskEventStatement = keyof typeof TASK_EVENT_STATEMENTS;
