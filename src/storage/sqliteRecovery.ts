import {
  chmodSync,
  closeSync,
  constants,
  copyFileSync,
  existsSync,
  mkdirSync,
  openSync,
  renameSync,
  statSync,
  unlinkSync,
} from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { messageOf } from '@workmosaic/shared';
import type { SqliteDatabase, SqliteEngine } from './sqliteEngine.ts';

export type RecoveryTier = 'sidecars' | 'all';
export type RecoveryEvent = 'quarantine' | 'degraded' | 'recovered';

/** Why a store did not open. Codes only, so that it can be reported outside the device. */
export interface DegradedRecord {
  phase: 'probe' | 'open';
  corrupt: boolean;
  /** The files that had been set aside when it failed. */
  after: RecoveryTier | null;
}

export interface OpenRequest {
  filePath: string;
  DB: SqliteEngine;
  /** Brings the schema up to date and prepares statements; throws to refuse the file. Never closes the handle. */
  migrate: (db: SqliteDatabase) => void;
  onEvent?: (kind: RecoveryEvent, props: Record<string, unknown>) => void;
}

export interface OpenResult {
  db: SqliteDatabase | null;
  degraded: DegradedRecord | null;
  recoveredAfter: RecoveryTier | null;
}

/** What a store says about how it opened. */
export interface StoreHealth {
  ok: boolean;
  degraded: DegradedRecord | null;
  recoveredAfter: RecoveryTier | null;
}

export interface CheckpointResult {
  /** 1 when a reader kept the log from being folded into the main file completely. */
  busy: number | null;
  walFrames: number | null;
  checkpointed: number | null;
  error?: string;
}

export interface MoveResult {
  moved: string[];
  failed: { file: string; message: string }[];
}

export const SIDECAR_SUFFIXES = ['-wal', '-shm'] as const;
export const BASE_PRAGMAS =
  'PRAGMA journal_mode = WAL; PRAGMA busy_timeout = 5000; PRAGMA foreign_keys = OFF;';

const realFiles = { copyFileSync, existsSync, mkdirSync, renameSync, statSync, unlinkSync };
export type RecoveryFiles = typeof realFiles;

/**
 * Opens a store's file read-write. A damaged file never leaves the store unusable: the write-ahead log goes aside
 * first, the whole set only when that did not help. Nothing is deleted, and a failure that is no damage (a lock,
 * a missing right) moves nothing.
 */
export function openWithRecovery({ filePath, DB, migrate, onEvent = () => {} }: OpenRequest): OpenResult {
  let dir: string | null = null;
  const setAside = (tier: RecoveryTier, isWorthIt = true): number => {
    dir ??= quarantineDirFor(filePath);
    const result = isWorthIt ? quarantine(tier, filePath, dir) : { moved: [], failed: [] };
    onEvent('quarantine', { tier, dir, ...summaryOf(result) });
    return result.moved.length;
  };
  // `probeFile` leaves an empty log beside a file, which can't be to blame for damage and needs no keeping.
  const hadSidecars = SIDECAR_SUFFIXES.some((suffix) => existsSync(filePath + suffix));
  // SQLite deletes a log without a main file. Who took that away, such as a virus scanner, may bring it back.
  if (bytesIn(filePath) === 0 && bytesIn(`${filePath}-wal`) > 0) setAside('sidecars');

  let degraded: DegradedRecord | null = null;
  for (const tier of [null, 'sidecars', 'all'] as const) {
    if (tier !== null && setAside(tier, tier === 'all' || hadSidecars) === 0) continue;
    // Closing a read-write connection folds the log into the main file. Were the log torn, that would carry its
    // bad pages into a good file, so the look comes first, through a connection that cannot write.
    if (probeFile(filePath, DB) === 'corrupt') {
      degraded = { phase: 'probe', corrupt: true, after: tier };
      onEvent('degraded', { ...degraded });
      continue;
    }
    const opened = openAndMigrate(filePath, DB, migrate);
    if (opened.db !== null) {
      if (tier !== null) onEvent('recovered', { after: tier });
      return { db: opened.db, degraded: null, recoveredAfter: tier };
    }
    const corrupt = isCorruptionError(opened.error);
    degraded = { phase: 'open', corrupt, after: tier };
    onEvent('degraded', { ...degraded, message: messageOf(opened.error) });
    if (!corrupt) break;
  }
  return { db: null, degraded, recoveredAfter: null };
}

function summaryOf({ moved, failed }: MoveResult): Record<string, unknown> {
  const message = failed.map((failure) => failure.message).join('; ');
  return { moved: moved.length, failed: failed.length, ...(message && { message }) };
}

/** The size of a file: 0 where there is none, NaN where it can't be told. */
function bytesIn(path: string): number {
  try {
    return statSync(path, { throwIfNoEntry: false })?.size ?? 0;
  } catch {
    return Number.NaN;
  }
}

function openAndMigrate(
  filePath: string,
  DB: SqliteEngine,
  migrate: OpenRequest['migrate'],
): { db: SqliteDatabase } | { db: null; error: unknown } {
  makePrivate(filePath);
  let db: SqliteDatabase | null = null;
  try {
    db = new DB(filePath);
    db.exec(BASE_PRAGMAS);
    migrate(db);
    return { db };
  } catch (error) {
    // Windows refuses to move a file that is still open here.
    closeQuietly(db);
    return { db: null, error };
  }
}

/** Stores hold window titles, host names and application names: their owner alone may read them. */
function makePrivate(filePath: string): void {
  try {
    closeSync(openSync(filePath, 'a', 0o600));
    chmodSync(filePath, 0o600);
  } catch {
    // The open that follows reports what is wrong.
  }
}

function closeQuietly(db: SqliteDatabase | null): void {
  try {
    db?.close();
  } catch {
    // A handle that cannot be closed has nothing left to lose.
  }
}

/** Judges a file without changing it; "unknown" when the look itself failed for another reason than damage. */
export function probeFile(
  filePath: string,
  DB: SqliteEngine,
  files: Pick<RecoveryFiles, 'existsSync' | 'statSync'> = realFiles,
): 'ok' | 'corrupt' | 'unknown' {
  if (!files.existsSync(filePath)) return 'ok';
  try {
    if (files.statSync(filePath).size === 0) return 'ok';
  } catch {
    return 'unknown';
  }
  let db: SqliteDatabase | null = null;
  try {
    db = new DB(filePath, { readonly: true });
    const [first] = db.pragma('quick_check(1)') as { quick_check?: unknown }[];
    return String(first?.quick_check).toLowerCase() === 'ok' ? 'ok' : 'corrupt';
  } catch (error) {
    return isCorruptionError(error) ? 'corrupt' : 'unknown';
  } finally {
    closeQuietly(db);
  }
}

const SQLITE_CORRUPT = 11;
const SQLITE_NOTADB = 26;
const CORRUPTION_MESSAGE = /database disk image is malformed|file is not a database|file is encrypted/i;

/** Whether the file itself is bad. Engines give the result code as a name or as a number, extended or not. */
export function isCorruptionError(error: unknown): boolean {
  if (!(error instanceof Error)) return false;
  const { code, errcode } = error as { code?: unknown; errcode?: unknown };
  for (const value of [code, errcode]) {
    if (typeof value === 'string' && /^SQLITE_(CORRUPT|NOTADB)(_|$)/.test(value)) return true;
    // The low byte is the primary code.
    if (typeof value === 'number' && [SQLITE_CORRUPT, SQLITE_NOTADB].includes(value & 0xff)) return true;
  }
  return CORRUPTION_MESSAGE.test(error.message);
}

/** The folder beside the store that takes the files of a recovery begun at `at`. */
export function quarantineDirFor(filePath: string, at: Date | number = new Date()): string {
  const time = new Date(at);
  const two = (value: number) => String(value).padStart(2, '0');
  const day = `${String(time.getFullYear()).padStart(4, '0')}${two(time.getMonth() + 1)}${two(time.getDate())}`;
  const clock = `${two(time.getHours())}${two(time.getMinutes())}${two(time.getSeconds())}`;
  return join(dirname(filePath), `corrupt-quarantine-${day}-${clock}`);
}

export function quarantine(
  tier: RecoveryTier,
  filePath: string,
  dir: string,
  files: RecoveryFiles = realFiles,
): MoveResult {
  const sidecars = SIDECAR_SUFFIXES.map((suffix) => filePath + suffix);
  return moveAside(tier === 'all' ? [filePath, ...sidecars] : sidecars, dir, files);
}

export function moveAside(
  filePaths: readonly string[],
  dir: string,
  files: RecoveryFiles = realFiles,
): MoveResult {
  const result: MoveResult = { moved: [], failed: [] };
  for (const file of filePaths) {
    if (!files.existsSync(file)) continue;
    try {
      const target = freePlace(dir, basename(file), files);
      files.mkdirSync(dirname(target), { recursive: true });
      try {
        files.renameSync(file, target);
      } catch {
        files.copyFileSync(file, target, constants.COPYFILE_EXCL);
        files.unlinkSync(file);
      }
      result.moved.push(target);
    } catch (error) {
      result.failed.push({ file, message: messageOf(error) });
    }
  }
  return result;
}

/** A rename replaces what stands in its way; a file set aside earlier in the same recovery must stay. */
function freePlace(dir: string, name: string, files: Pick<RecoveryFiles, 'existsSync'>): string {
  let target = join(dir, name);
  for (let later = 2; files.existsSync(target); later++) target = join(dir, String(later), name);
  return target;
}

/**
 * Folds the write-ahead log into the main file as far as readers allow, without waiting for them, so that a torn
 * log costs an hour of history and not weeks.
 */
export function checkpointDb(db: SqliteDatabase): CheckpointResult {
  try {
    const [row] = db.pragma('wal_checkpoint(PASSIVE)') as Record<string, unknown>[];
    const count = (value: unknown) => (typeof value === 'number' ? value : null);
    const walFrames = count(row?.log);
    const checkpointed = count(row?.checkpointed);
    // SQLite itself reports no obstacle when a reader holds back a passive fold.
    const starved = walFrames !== null && checkpointed !== null && checkpointed < walFrames;
    return { busy: starved ? 1 : count(row?.busy), walFrames, checkpointed };
  } catch (error) {
    return { busy: null, walFrames: null, checkpointed: null, error: messageOf(error) };
  }
}
