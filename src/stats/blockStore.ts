import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { failed, orElse } from '@workmosaic/shared';
import type { BlockRow, UnblockDay } from '../bridge/storeRows.ts';
import type { CheckpointResult, ReadResult, StoreHealth, WriteResult } from '../storage/index.ts';
import { type SqliteDatabase, type SqliteEngine, StoreFile, sqliteEngine } from '../storage/index.ts';
import { logAppError } from '../utils/appErrorsLogger.ts';
import {
  forgetWaiting,
  keepWaiting,
  type NewBlockRow,
  readWaiting,
  type Unblock,
  type WaitingWrite,
} from './waitingBlocks.ts';

export type { NewBlockRow };

export interface BlockStoreOptions {
  userDataDir?: string;
  dirName?: string;
  /** The SQLite engine; null stands for an installation without one. */
  engine?: SqliteEngine | null;
}

const DDL = `
  CREATE TABLE IF NOT EXISTS blocks (
    id TEXT PRIMARY KEY,
    occurred_at TEXT NOT NULL,
    local_date TEXT NOT NULL,
    url TEXT,
    app_name TEXT,
    page_title TEXT,
    reason TEXT,
    source TEXT NOT NULL,
    confidence REAL,
    active_task_title TEXT,
    device_id TEXT
  );
  CREATE INDEX IF NOT EXISTS blocks_local_date_idx ON blocks (local_date);
  CREATE INDEX IF NOT EXISTS blocks_occurred_idx ON blocks (occurred_at DESC);
  CREATE TABLE IF NOT EXISTS unblock_days (
    local_date TEXT PRIMARY KEY,
    unblocks_used INTEGER NOT NULL DEFAULT 0,
    daily_quota INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS meta (key TEXT PRIMARY KEY, value TEXT);
`;

const STATEMENTS = {
  insertBlock: `INSERT INTO blocks (id, occurred_at, local_date, url, app_name, page_title, reason, source,
      confidence, active_task_title, device_id)
    VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?) ON CONFLICT (id) DO NOTHING`,
  // A past day keeps the allowance that held on it, whatever the setting says later.
  noteUnblock: `INSERT INTO unblock_days (local_date, unblocks_used, daily_quota) VALUES (?, 1, ?)
    ON CONFLICT (local_date) DO UPDATE SET unblocks_used = unblocks_used + 1`,
  setUnblockDay: `INSERT INTO unblock_days (local_date, unblocks_used, daily_quota) VALUES (?, ?, ?)
    ON CONFLICT (local_date) DO UPDATE
    SET unblocks_used = excluded.unblocks_used, daily_quota = excluded.daily_quota`,
  unblockDay: 'SELECT local_date, unblocks_used, daily_quota FROM unblock_days WHERE local_date = ?',
  unblockDays: `SELECT local_date, unblocks_used, daily_quota FROM unblock_days
    WHERE local_date >= ? AND local_date <= ? ORDER BY local_date DESC`,
  deleteBlocks: 'DELETE FROM blocks',
  deleteUnblockDays: 'DELETE FROM unblock_days',
  setMeta: `INSERT INTO meta (key, value) VALUES (?, ?)
    ON CONFLICT (key) DO UPDATE SET value = excluded.value`,
  meta: 'SELECT value FROM meta WHERE key = ?',
  hotWindow: 'SELECT * FROM blocks WHERE occurred_at >= ? ORDER BY occurred_at DESC LIMIT ?',
  range: 'SELECT * FROM blocks WHERE occurred_at >= ? AND occurred_at < ? ORDER BY occurred_at DESC',
  page: 'SELECT * FROM blocks WHERE occurred_at < ? ORDER BY occurred_at DESC LIMIT ?',
  byLocalDate: 'SELECT * FROM blocks WHERE local_date = ? ORDER BY occurred_at DESC',
  countAll: 'SELECT COUNT(*) AS total FROM blocks',
  countForLocalDate: 'SELECT COUNT(*) AS total FROM blocks WHERE local_date = ?',
  countByLocalDate: `SELECT local_date, COUNT(*) AS total FROM blocks
    GROUP BY local_date ORDER BY local_date DESC LIMIT ?`,
} as const;

/** Where `meta` notes how far the writes that had to wait are in the store. */
const LAST_WAITING = 'last_waiting_write';

/** Whether a user id may name a file. */
export function isSafeUserId(userId: unknown): userId is string {
  return typeof userId === 'string' && /^[A-Za-z0-9._-]{1,128}$/.test(userId);
}

/**
 * The signed-in person's blocked distractions and unblocks, one file for each user, so that no query can mix two
 * people up. Callers point the store at the session's user with `ensureUser` before every use.
 */
export class BlockStore {
  /** The file of the user that the store is pointed at. */
  filePath: string | null = null;
  readonly #folder: string;
  readonly #file: StoreFile<keyof typeof STATEMENTS>;
  readonly #engine: SqliteEngine | null;
  #userId: string | null = null;

  constructor(options: BlockStoreOptions = {}) {
    this.#engine = options.engine === undefined ? sqliteEngine() : options.engine;
    this.#folder = join(options.userDataDir ?? process.cwd(), options.dirName ?? 'blocks');
    this.#file = new StoreFile({
      prefix: 'BlockStore',
      slug: 'block_store',
      engine: this.#engine,
      migrate: (db) => {
        db.exec(DDL);
        takeInWaiting(db);
      },
      statements: STATEMENTS,
    });
  }

  // Lifecycle

  fileFor(userId: string): string | null {
    return isSafeUserId(userId) ? join(this.#folder, `${userId}.sqlite`) : null;
  }

  /** Points the store at a user; cheap when it is there already. Answers whether it is open for them. */
  ensureUser(userId: string | null | undefined): boolean {
    // Signing out changes nothing: nobody reads the store until the next sign-in.
    if (!userId) return this.isOpen();
    if (this.#file.isClosed) return false;
    if (this.#userId === userId && (this.isOpen() || this.#file.isOpening)) return this.isOpen();
    const filePath = this.fileFor(userId);
    if (filePath === null) {
      logAppError('block_store_degraded', { phase: 'open', message: 'unsafe_user_id' });
      return false;
    }
    if (this.#userId !== userId) this.#file.release();
    this.#userId = userId;
    this.filePath = filePath;
    this.#file.open(filePath, 0o700);
    return this.isOpen();
  }

  get isOpening(): boolean {
    return this.#file.isOpening;
  }

  /** Resolves once the check is over that a large file needs after a process that was killed. */
  opened(): Promise<void> {
    return this.#file.opened();
  }

  getUserId(): string | null {
    return this.#userId;
  }

  isOpen(): boolean {
    return this.#file.db !== null;
  }

  health(): StoreHealth {
    return this.#file.health();
  }

  checkpoint(): CheckpointResult | null {
    return this.#file.checkpoint();
  }

  /** For good: a store that was open answers "sqlite_closed" from then on and opens no file again. */
  close(): void {
    if (this.isOpen()) this.#file.close();
    else this.#file.release();
    this.#userId = null;
    this.filePath = null;
  }

  // Writers

  /** Adds a block; `changed` is 0 when its id is known already, which a sender's retry relies on. */
  insertBlock(row: NewBlockRow): WriteResult<{ changed: number }> {
    const written = this.#file.write(!isCompleteBlock(row) && 'bad_args', (sql) => ({
      changed: sql.insertBlock.run(...blockParams(row)).changes,
    }));
    if (written.success || !isCompleteBlock(row)) return written;
    return this.#keep({ id: row.id, block: row }, { changed: 1 }) ?? written;
  }

  /** Where the file isn't open, has a write wait for it. Null where there is nothing to wait for. */
  #keep<Answer extends object>(write: WaitingWrite, answer: Answer): WriteResult<Answer> | null {
    if (this.filePath === null || this.#engine === null || this.isOpen()) return null;
    try {
      keepWaiting(this.filePath, write);
      return { success: true, ...answer };
    } catch (error) {
      return failed(error);
    }
  }

  /** Adds all of them or none. */
  insertBlocks(rows: readonly NewBlockRow[]): WriteResult<{ inserted: number }> {
    if (this.isOpen() && !(Array.isArray(rows) && rows.length > 0)) return { success: true, inserted: 0 };
    return this.#file.write(false, (sql, db) =>
      db
        .transaction(() => {
          let inserted = 0;
          for (const row of rows) {
            if (!isCompleteBlock(row)) throw new Error('bad_args');
            inserted += sql.insertBlock.run(...blockParams(row)).changes;
          }
          return { inserted };
        })
        .immediate(),
    );
  }

  /** Without a count while the file isn't open. */
  noteUnblock(unblock: Unblock): WriteResult<{ unblocksUsed: number | null }> {
    const { localDate, dailyQuota } = unblock;
    const isComplete = Boolean(localDate) && Number.isFinite(dailyQuota);
    const written = this.#file.write(!isComplete && 'bad_args', (sql) => {
      sql.noteUnblock.run(localDate, wholeCount(dailyQuota));
      return { unblocksUsed: this.getUnblockDay(localDate)?.unblocks_used ?? 0 };
    });
    if (written.success || !isComplete) return written;
    return this.#keep({ id: randomUUID(), unblock }, { unblocksUsed: null }) ?? written;
  }

  setUnblockDay({
    localDate,
    unblocksUsed,
    dailyQuota,
  }: {
    localDate: string;
    unblocksUsed: number;
    dailyQuota: number;
  }): WriteResult {
    const complete = localDate && Number.isFinite(unblocksUsed) && Number.isFinite(dailyQuota);
    return this.#file.write(!complete && 'bad_args', (sql) => {
      sql.setUnblockDay.run(localDate, wholeCount(unblocksUsed), wholeCount(dailyQuota));
      return {};
    });
  }

  /** Erases blocks and unblocks. `meta` stays: without its import stamp the backend's rows would come back. */
  deleteAll(): WriteResult {
    return this.#file.write(false, (sql, db) => {
      db.transaction(() => {
        sql.deleteBlocks.run();
        sql.deleteUnblockDays.run();
      }).immediate();
      return {};
    });
  }

  setMeta(key: string, value: unknown): WriteResult {
    return this.#file.write(!key && 'bad_args', (sql) => {
      sql.setMeta.run(key, value === undefined || value === null ? null : String(value));
      return {};
    });
  }

  // Readers

  getMeta(key: string): string | null {
    if (!key) return null;
    return this.#file.read(null, (sql) => {
      const row = sql.meta.get(key) as { value: string | null } | undefined;
      return row?.value ?? null;
    }).data;
  }

  /** Null covers both a day without unblocks and a read that failed. */
  getUnblockDay(localDate: string): UnblockDay | null {
    return localDate ? this.#readUnblockDay(localDate).data : null;
  }

  /** Null when the day can't be read, which says nothing of what is left. */
  countUnblocks(localDate: string): number | null {
    const { data, error } = this.#readUnblockDay(localDate);
    return error ? null : (data?.unblocks_used ?? 0);
  }

  #readUnblockDay(localDate: string): ReadResult<UnblockDay | null> {
    return this.#file.read(null, (sql) => (sql.unblockDay.get(localDate) as UnblockDay | undefined) ?? null);
  }

  selectHotWindow({
    sinceIso,
    limit = 30_000,
  }: {
    sinceIso: string;
    limit?: number;
  }): ReadResult<BlockRow[]> {
    return this.#file.read([], (sql) => sql.hotWindow.all(sinceIso, limit) as BlockRow[]);
  }

  selectRange({ fromIso, toIso }: { fromIso: string; toIso: string }): ReadResult<BlockRow[]> {
    return this.#file.read([], (sql) => sql.range.all(fromIso, toIso) as BlockRow[]);
  }

  selectPage({ beforeIso, limit = 100 }: { beforeIso: string; limit?: number }): ReadResult<BlockRow[]> {
    return this.#file.read([], (sql) => sql.page.all(beforeIso, limit) as BlockRow[]);
  }

  /** Blocks keep the day they were stamped with, also after a change of time zone. */
  selectByLocalDate(localDate: string): ReadResult<BlockRow[]> {
    return this.#file.read([], (sql) => sql.byLocalDate.all(localDate) as BlockRow[]);
  }

  selectUnblockDays({ fromDate, toDate }: { fromDate: string; toDate: string }): ReadResult<UnblockDay[]> {
    return this.#file.read([], (sql) => sql.unblockDays.all(fromDate, toDate) as UnblockDay[]);
  }

  countAll(): ReadResult<number> {
    return this.#file.read(0, (sql) => (sql.countAll.get() as { total: number }).total);
  }

  countForLocalDate(localDate: string): ReadResult<number> {
    if (!localDate) return { data: 0, error: null };
    return this.#file.read(0, (sql) => (sql.countForLocalDate.get(localDate) as { total: number }).total);
  }

  /** The newest days that have blocks; use `countForLocalDate` for a day that is known. */
  countByLocalDate(days = 7): ReadResult<Map<string, number>> {
    return this.#file.read(new Map(), (sql) => {
      const rows = sql.countByLocalDate.all(days) as { local_date: string; total: number }[];
      return new Map(rows.map(({ local_date, total }) => [local_date, total]));
    });
  }
}

/** Writes what came while the file wasn't open, each only once, whatever ends the process in between. */
function takeInWaiting(db: SqliteDatabase): void {
  const waiting = readWaiting(db.name);
  const last = waiting.at(-1);
  if (!last) return;
  db.transaction(() => {
    const done = db.prepare(STATEMENTS.meta).pluck().get(LAST_WAITING);
    for (const { block, unblock } of waiting.slice(waiting.findIndex(({ id }) => id === done) + 1)) {
      if (block) db.prepare(STATEMENTS.insertBlock).run(...blockParams(block));
      if (unblock) db.prepare(STATEMENTS.noteUnblock).run(unblock.localDate, wholeCount(unblock.dailyQuota));
    }
    db.prepare(STATEMENTS.setMeta).run(LAST_WAITING, last.id);
  }).immediate();
  orElse(() => forgetWaiting(db.name), null);
}

function isCompleteBlock(row: Partial<BlockRow> | null | undefined): boolean {
  return Boolean(row?.id && row.occurred_at && row.local_date && row.source);
}

function blockParams(row: NewBlockRow): unknown[] {
  return [
    row.id,
    row.occurred_at,
    row.local_date,
    row.url ?? null,
    row.app_name ?? null,
    row.page_title ?? null,
    row.reason ?? null,
    row.source,
    typeof row.confidence === 'number' ? row.confidence : null,
    row.active_task_title ?? null,
    row.device_id ?? null,
  ];
}

function wholeCount(value: number): number {
  return Math.max(0, Math.floor(value));
}
