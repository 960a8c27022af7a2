import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { failed, messageOf } from '@workmosaic/shared';
import { logAppError } from '../utils/appErrorsLogger.ts';
import { runInThread } from './fileJobs.ts';
import type { SqliteDatabase, SqliteEngine, SqliteStatement } from './sqliteEngine.ts';
import {
  type CheckpointResult,
  checkpointDb,
  closeMarked,
  closeUnchecked,
  closeUnfolded,
  type DegradedRecord,
  foldLog,
  isCorruptionError,
  isDiskError,
  isLarge,
  isLockError,
  type OpenRequest,
  type OpenResult,
  openLargeWithRecovery,
  openWithRecovery,
  type RecoveryTier,
  type StoreHealth,
  trustIn,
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

const SLOW_TRY_MS = 2000;
/** How many times as long as a slow try the next one is put off. */
const REST_AFTER_SLOW_TRY = 20;

interface FilePlace {
  filePath: string;
  folderMode?: number;
}

/**
 * What every SQLite store shares: how its file opens, recovers and closes, and how its readers and writers answer.
 * Nothing here throws. A store that isn't open says so: a reader must never take "not open" for "no rows".
 */
export class StoreFile<Name extends string> {
  readonly #about: StoreDescription<Name>;
  #db: SqliteDatabase | null = null;
  #sql!: Record<Name, SqliteStatement>;
  #degraded: DegradedRecord | null = null;
  #recoveredAfter: RecoveryTier | null = null;
  #closed = false;
  #file: FilePlace | null = null;
  /** The file was damaged after it had passed for sound. */
  #isMended = false;
  /** Stops the check of a file that is in use already. */
  #check: AbortController | null = null;
  /** Ends when the check of a large file does. */
  #opening: Promise<void> | null = null;
  /**
   * The file that did not open, to be tried again: a full disk may get room, and a program that holds the file may
   * let go.
   */
  #unopened: FilePlace | null = null;
  #retriesFromMs = 0;

  constructor(about: StoreDescription<Name>) {
    this.#about = about;
    if (about.engine !== null) return;
    console.warn(`[${about.prefix}] SQLite is unavailable; nothing is kept`);
    logAppError(`${about.slug}_degraded`, { phase: 'load', message: 'the SQLite engine is unavailable' });
  }

  get db(): SqliteDatabase | null {
    this.#retryOpen();
    return this.#db;
  }

  get isClosed(): boolean {
    return this.#closed;
  }

  /**
   * Opens the store's file, after a check unless it was closed properly. That of a large one takes place in another
   * thread, and it opens when that is done: `opened` tells. Another try at one that did not open neither waits for a
   * lock nor reports the failure again.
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
    const place = { filePath, folderMode };
    this.#file = place;
    let sql: Record<Name, SqliteStatement> | undefined;
    const trust = this.#isMended ? undefined : trustIn(filePath);
    const request: OpenRequest = {
      filePath,
      DB: isRetry ? withoutWaiting(engine) : engine,
      migrate: (db) => {
        migrate(db);
        sql = prepareAll(db, statements);
      },
      onEvent: (kind, props) => {
        if (!isRetry || kind !== 'degraded') reportStoreEvent(prefix, slug, kind, props);
      },
      trust,
      isWanted: () => this.#file === place,
    };
    const adopt = (opened: OpenResult) => {
      this.#db = opened.db;
      if (sql) this.#sql = sql;
      this.#degraded = opened.degraded;
      this.#recoveredAfter = opened.recoveredAfter;
      this.#unopened = opened.db === null ? place : null;
      if (opened.db && opened.isUnchecked) void this.#checkInUse(opened.db, engine);
    };
    const opened = isLarge(filePath) ? openLargeWithRecovery(request) : openWithRecovery(request);
    if (opened instanceof Promise) this.#adoptLater(opened, adopt);
    else adopt(opened);
  }

  #adoptLater(opened: Promise<OpenResult>, adopt: (opened: OpenResult) => void): void {
    this.#unopened = null;
    const opening = opened.then((result) => {
      if (this.#opening !== opening) return;
      this.#opening = null;
      adopt(result);
    });
    this.#opening = opening;
  }

  /** Nobody waits for this check, and until it is over the main file stays as it was. */
  async #checkInUse(db: SqliteDatabase, engine: SqliteEngine): Promise<void> {
    const check = new AbortController();
    this.#check = check;
    const state = await runInThread({ check: db.name, isInUse: true }, engine, check.signal);
    if (this.#check !== check) return;
    this.#check = null;
    if (state === 'corrupt') this.#mend();
    else foldLog(db, true);
  }

  #endCheck(): void {
    this.#check?.abort();
    this.#check = null;
  }

  get isOpening(): boolean {
    return this.#opening !== null;
  }

  /** Resolves as soon as no check is under way. */
  async opened(): Promise<void> {
    await this.#opening;
  }

  /** Lets go of the file; another one may be opened. */
  release(): void {
    const { engine } = this.#about;
    if (this.#db !== null && this.#check && engine) closeUnchecked(this.#db, engine);
    else if (this.#db !== null) closeMarked(this.#db);
    this.#endCheck();
    this.#db = null;
    this.#unopened = null;
    this.#opening = null;
    this.#file = null;
  }

  /** Lets go of the file, and opens no other from then on. */
  close(): void {
    this.release();
    this.#closed = true;
  }

  health(): StoreHealth {
    return { ok: this.db !== null, degraded: this.#degraded, recoveredAfter: this.#recoveredAfter };
  }

  checkpoint(): CheckpointResult | null {
    if (this.#db === null || this.#check) return null;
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
    this.#retryOpen();
    if (this.#db === null) return failed('sqlite_unavailable');
    if (refusal) return failed(refusal);
    try {
      return { success: true, ...run(this.#sql, this.#db) };
    } catch (error) {
      this.noteFailure(error);
      return failed(error);
    }
  }

  /**
   * Runs a read. Answers `none` with the reason where the file isn't open or the read fails, and without one where no
   * file was asked for.
   */
  read<Data>(none: Data, run: (sql: Record<Name, SqliteStatement>) => Data): ReadResult<Data> {
    this.#retryOpen();
    if (this.#db === null) return { data: none, error: this.#whyUnreadable() };
    try {
      return { data: run(this.#sql), error: null };
    } catch (error) {
      this.noteFailure(error);
      // A file that was open on a file server which went away counts as locked on Windows, and does so for ever.
      if (isLockError(error)) this.#letGo(error);
      return { data: none, error: { message: messageOf(error) } };
    }
  }

  /**
   * Reads do it too: were only a write to find the file free again, it would go by what the read before it missed. So does
   * the question whether it is open, as some do nothing more while it isn't.
   */
  #retryOpen(): void {
    if (!this.#unopened || this.#degraded?.corrupt || performance.now() < this.#retriesFromMs) return;
    const startMs = performance.now();
    this.open(this.#unopened.filePath, this.#unopened.folderMode);
    const tookMs = performance.now() - startMs;
    // The whole process waits for a file server that doesn't answer.
    if (tookMs > SLOW_TRY_MS) this.#retriesFromMs = performance.now() + REST_AFTER_SLOW_TRY * tookMs;
  }

  #whyUnreadable(): { message: string } | null {
    if (this.#closed) return { message: 'sqlite_closed' };
    return this.#file === null && this.#about.engine ? null : { message: 'sqlite_unavailable' };
  }

  /** A file that turns out to be damaged while it is used is written to no more, and opened again like one at a start. */
  noteFailure(error: unknown): void {
    if (isCorruptionError(error)) this.#mend();
    else if (isDiskError(error)) this.#letGo(error);
  }

  /** What was open on a file server stays useless once that was away, so the next read or write opens the file anew. */
  #letGo(error: unknown): void {
    const { prefix, slug, engine } = this.#about;
    const db = this.#db;
    if (db === null || !engine) return;
    reportStoreEvent(prefix, slug, 'degraded', { phase: 'use', message: messageOf(error) });
    this.#endCheck();
    this.#db = null;
    this.#unopened = this.#file;
    // The failed statement is still on the stack, and a handle in use can't be closed.
    queueMicrotask(() => closeUnchecked(db, withoutWaiting(engine)));
  }

  #mend(): void {
    const { engine } = this.#about;
    if (this.#db === null || this.#isMended || !engine) return;
    const [db, file] = [this.#db, this.#file];
    this.#isMended = true;
    this.#db = null;
    this.#endCheck();
    // The failed statement is still on the stack, and a handle in use can't be closed.
    const opening = Promise.resolve().then(() => {
      closeUnfolded(db, engine);
      if (this.#opening !== opening || !file) return undefined;
      this.#opening = null;
      this.open(file.filePath, file.folderMode);
      return this.opened();
    });
    this.#opening = opening;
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
