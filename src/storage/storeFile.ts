import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { failed, messageOf } from '@workmosaic/shared';
import { logAppError } from '../utils/appErrorsLogger.ts';
import type { SqliteDatabase, SqliteEngine, SqliteStatement } from './sqliteEngine.ts';
import {
  type CheckpointResult,
  checkpointDb,
  type DegradedRecord,
  openWithRecovery,
  type RecoveryTier,
  type StoreHealth,
} from './sqliteRecovery.ts';
import { reportStoreEvent } from './storeEvents.ts';
import type { ReadResult, WriteResult } from './storeResults.ts';

export interface StoreDescription<Name extends string> {
  /** Tags console lines. */
  prefix: string;
  /** Begins the names of the error log's events. */
  slug: string;
  /** Null where this installation has no engine that runs. */
  engine: SqliteEngine | null;
  /** Brings the schema up to date. */
  migrate: (db: SqliteDatabase) => void;
  statements: Readonly<Record<Name, string>>;
}

/**
 * What every SQLite store shares: how its file opens, recovers and closes, and how its readers and writers answer.
 * Nothing here throws. A store that never opened reads as empty; a closed one says so, since a reader racing
 * shut-down must not take "closed" for "no rows".
 */
export class StoreFile<Name extends string> {
  readonly #about: StoreDescription<Name>;
  #db: SqliteDatabase | null = null;
  #sql!: Record<Name, SqliteStatement>;
  #degraded: DegradedRecord | null = null;
  #recoveredAfter: RecoveryTier | null = null;
  #closed = false;
  /**
   * The file that did not open, to be tried again: a full disk may get room, and a program that holds the file may
   * let go.
   */
  #unopened: { filePath: string; folderMode?: number } | null = null;

  constructor(about: StoreDescription<Name>) {
    this.#about = about;
    if (about.engine !== null) return;
    console.warn(`[${about.prefix}] SQLite is unavailable; nothing is kept`);
    logAppError(`${about.slug}_degraded`, { phase: 'load', message: 'the SQLite engine is unavailable' });
  }

  get db(): SqliteDatabase | null {
    return this.#db;
  }

  get isClosed(): boolean {
    return this.#closed;
  }

  /**
   * Opens the store's file. Another try at one that did not open neither waits for a lock nor reports the failure
   * again.
   */
  open(filePath: string, folderMode?: number): void {
    const { prefix, slug, engine, migrate, statements } = this.#about;
    if (engine === null) return;
    const isRetry = this.#unopened?.filePath === filePath;
    try {
      mkdirSync(dirname(filePath), { recursive: true, mode: folderMode });
    } catch (error) {
      console.warn(`[${prefix}] mkdir failed:`, messageOf(error));
    }
    const opened = openWithRecovery({
      filePath,
      DB: isRetry ? withoutWaiting(engine) : engine,
      migrate: (db) => {
        migrate(db);
        this.#sql = prepareAll(db, statements);
      },
      onEvent: (kind, props) => {
        if (!isRetry || kind !== 'degraded') reportStoreEvent(prefix, slug, kind, props);
      },
    });
    this.#db = opened.db;
    this.#degraded = opened.degraded;
    this.#recoveredAfter = opened.recoveredAfter;
    this.#unopened = opened.db === null ? { filePath, folderMode } : null;
  }

  /** Lets go of the file; another one may be opened. */
  release(): void {
    try {
      this.#db?.close();
    } catch {
      // Already closed.
    }
    this.#db = null;
    this.#unopened = null;
  }

  /** Lets go of the file, and opens no other from then on. */
  close(): void {
    this.release();
    this.#closed = true;
  }

  health(): StoreHealth {
    return { ok: this.#db !== null, degraded: this.#degraded, recoveredAfter: this.#recoveredAfter };
  }

  checkpoint(): CheckpointResult | null {
    if (this.#db === null) return null;
    const result = checkpointDb(this.#db);
    if (result.error !== undefined) {
      logAppError(`${this.#about.slug}_checkpoint_failed`, { message: result.error });
    }
    return result;
  }

  /** Runs a write, unless there is no open file or a reason to refuse it. */
  write<Extra extends object>(
    refusal: string | false,
    run: (sql: Record<Name, SqliteStatement>, db: SqliteDatabase) => Extra,
  ): WriteResult<Extra> {
    if (this.#unopened && !this.#degraded?.corrupt)
      this.open(this.#unopened.filePath, this.#unopened.folderMode);
    if (this.#db === null) return failed('sqlite_unavailable');
    if (refusal) return failed(refusal);
    try {
      return { success: true, ...run(this.#sql, this.#db) };
    } catch (error) {
      return failed(error);
    }
  }

  /** Runs a read. Answers `none` where there is no open file, or where the read fails. */
  read<Data>(none: Data, run: (sql: Record<Name, SqliteStatement>) => Data): ReadResult<Data> {
    if (this.#db === null) return { data: none, error: this.#closed ? { message: 'sqlite_closed' } : null };
    try {
      return { data: run(this.#sql), error: null };
    } catch (error) {
      return { data: none, error: { message: messageOf(error) } };
    }
  }
}

/** Waiting for a lock stops the whole process. Once a file is open, its pragmas set the usual patience. */
function withoutWaiting(engine: SqliteEngine): SqliteEngine {
  return class extends engine {
    constructor(filePath: string, options?: { readonly?: boolean }) {
      super(filePath, { ...options, timeout: 0 });
    }
  };
}

function prepareAll<Name extends string>(
  db: SqliteDatabase,
  sql: Readonly<Record<Name, string>>,
): Record<Name, SqliteStatement> {
  const prepared = {} as Record<Name, SqliteStatement>;
  for (const name of Object.keys(sql) as Name[]) prepared[name] = db.prepare(sql[name]);
  return prepared;
}
