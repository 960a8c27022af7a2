import {
  chmodSync,
  closeSync,
  constants,
  copyFileSync,
  existsSync,
  linkSync,
  mkdirSync,
  openSync,
  renameSync,
  rmSync,
  statSync,
  unlinkSync,
  utimesSync,
} from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { messageOf, orElse } from '@workmosaic/shared';
import { type CopiedRows, closeQuietly, type FileState, isCorruptionError, probeFile } from './fileCheck.mjs';
import { type FileAnswer, type FileJob, runHere, runInThread } from './fileJobs.ts';
import type { SqliteDatabase, SqliteEngine } from './sqliteEngine.ts';

export { isCorruptionError, probeFile };

export type RecoveryTier = 'sidecars' | 'all';
export type RecoveryEvent = 'quarantine' | 'degraded' | 'recovered';

/** Why a store did not open. Codes only, so that it can be reported outside the device. */
export interface DegradedRecord {
  phase: 'probe' | 'open';
  corrupt: boolean;
  /** The files that had been set aside when it failed. */
  after: RecoveryTier | null;
}

/**
 * `sound` is a file that nothing has happened to since it was closed, `unchecked` one that is checked only while it is
 * in use: until then all that is written stays in its log.
 */
export type Trust = 'sound' | 'unchecked';

export interface OpenRequest {
  filePath: string;
  DB: SqliteEngine;
  /** Brings the schema up to date and prepares statements; throws to refuse the file. Never closes the handle. */
  migrate: (db: SqliteDatabase) => void;
  onEvent?: (kind: RecoveryEvent, props: Record<string, unknown>) => void;
  /** Opens the file without a look at the whole of it. */
  trust?: Trust;
  /** Asked after each piece of work on a large file. */
  isWanted?: () => boolean;
}

export interface OpenResult {
  db: SqliteDatabase | null;
  degraded: DegradedRecord | null;
  recoveredAfter: RecoveryTier | null;
  /** The file is still to be checked. */
  isUnchecked?: boolean;
}

const NOT_WANTED: OpenResult = { db: null, degraded: null, recoveredAfter: null };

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

export const LOG_SUFFIXES = ['-wal', '-shm'] as const;
/** The last one is there in place of a log, and only while something is written or after a crash. */
export const SIDECAR_SUFFIXES = [...LOG_SUFFIXES, '-journal'] as const;
export const BASE_PRAGMAS =
  'PRAGMA journal_mode = WAL; PRAGMA busy_timeout = 5000; PRAGMA foreign_keys = OFF;';
/**
 * A log needs memory that is shared through a file, which file servers refuse. To fold in the one that a file still has
 * from elsewhere, SQLite can do without while nobody else may open it. The mark is written, though it never changes: a
 * folder that nobody may write to has to show now, and not with the first work that is lost.
 */
const PRAGMAS_WITHOUT_LOG = `PRAGMA locking_mode = EXCLUSIVE; PRAGMA journal_mode = DELETE;
  PRAGMA application_id = 0; PRAGMA locking_mode = NORMAL; PRAGMA busy_timeout = 5000; PRAGMA foreign_keys = OFF;`;

const realFiles = { copyFileSync, existsSync, mkdirSync, renameSync, statSync, unlinkSync };
export type RecoveryFiles = typeof realFiles;

/** A check of a file of this size takes less time than the start of a thread. */
const SMALL_FILE_BYTES = 8 * 1024 * 1024;

/**
 * Opens a store's file read-write. A damaged file never leaves the store unusable: its rows are copied into a new one,
 * as far as they can be read. Nothing is deleted, nothing is written to a file before it has passed for sound, and a
 * failure that is no damage (a lock, a missing right) moves nothing.
 */
export function openWithRecovery(request: OpenRequest): OpenResult {
  const opening = openingOf(request);
  let step = opening.next();
  while (!step.done) step = opening.next(runHere(step.value, request.DB));
  return step.value;
}

/**
 * `openWithRecovery` for a large file. Its check would hold up the whole process, so another thread does it. Answers at
 * once where no check is needed.
 */
export function openLargeWithRecovery(request: OpenRequest): OpenResult | Promise<OpenResult> {
  const opening = openingOf(request);
  const step = opening.next();
  return step.done ? step.value : openInThread(opening, step.value, request);
}

async function openInThread(opening: Opening<OpenResult>, first: FileJob, { DB, isWanted }: OpenRequest) {
  for (let job = first; ; ) {
    const answer = await runInThread(job, DB);
    // To open the file now could bring one back that was removed meanwhile.
    if (isWanted?.() === false) return NOT_WANTED;
    const step = opening.next(answer);
    if (step.done) return step.value;
    job = step.value;
  }
}

/** Whether a file takes long to check. */
export function isLarge(filePath: string): boolean {
  return bytesIn(filePath) + bytesIn(`${filePath}-wal`) > SMALL_FILE_BYTES;
}

/** The disk failed, or doesn't offer what a file needs. The file itself may well be sound. */
export function isDiskError(error: unknown): boolean {
  return /^SQLITE_(IOERR|CANTOPEN|PROTOCOL|READONLY)/.test((error as { code?: string }).code ?? '');
}

export const isLockError = (error: unknown): boolean =>
  /^SQLITE_BUSY/.test((error as { code?: string }).code ?? '');

/** Closes a store's file and marks it as sound. */
export function closeMarked(db: SqliteDatabase): void {
  const { name } = db;
  closeQuietly(db);
  if (bytesIn(`${name}-wal`) === 0) mark(name);
}

/** Closes a file whose check isn't over. The mark on its log lets it open at once the next time too. */
export function closeUnchecked(db: SqliteDatabase, DB: SqliteEngine): void {
  closeUnfolded(db, DB);
  mark(`${db.name}-wal`);
}

/** The mark is a time of change in whole seconds: whatever writes to the file later leaves another one. */
function mark(filePath: string): void {
  // Unmarked, it is checked at the next start.
  orElse(() => utimesSync(filePath, new Date(), Math.floor(Date.now() / 1000)), null);
}

function isMarked(filePath: string): boolean {
  return orElse(() => statSync(filePath).mtimeMs % 1000 === 0, false);
}

/** Whether the log goes into the main file by itself once it has grown. */
export function foldLog(db: SqliteDatabase, isFolded: boolean): void {
  db.pragma(`wal_autocheckpoint = ${isFolded ? 1000 : 0}`);
}

/** Closes a file that is or may be damaged, without folding its log into it as the last connection to close would do. */
export function closeUnfolded(db: SqliteDatabase, DB: SqliteEngine): void {
  let reader: SqliteDatabase | null = null;
  try {
    reader = new DB(db.name, { readonly: true });
    reader.pragma('schema_version');
  } catch {
    // A file too damaged to be read at all takes in no log either, so it needs no protection from that.
  }
  closeQuietly(db);
  closeQuietly(reader);
}

/** How far a file can be trusted by the way in which it was left: without a log, it was closed properly. */
export function trustIn(filePath: string): Trust | undefined {
  if (bytesIn(`${filePath}-wal`) !== 0) return isMarked(`${filePath}-wal`) ? 'unchecked' : undefined;
  if (isMarked(filePath)) return 'sound';
  // Earlier versions set no mark, and whoever has written to the file since may have damaged it.
  return isLarge(filePath) ? 'unchecked' : undefined;
}

type Opening<Answer> = Generator<FileJob, Answer, FileAnswer>;

function* checked(filePath: string): Opening<FileState> {
  return (yield { check: filePath }) as FileState;
}

function* copied(from: string, to: string): Opening<CopiedRows | null> {
  return (yield { copy: { from, to } }) as CopiedRows | null;
}

/** The steps of opening a file. Each job on the whole file is yielded: the caller does it, here or in a thread. */
function* openingOf({ filePath, DB, migrate, onEvent = () => {}, trust }: OpenRequest): Opening<OpenResult> {
  let dir: string | null = null;
  const setAside = (tier: RecoveryTier, isWorthIt = true): number => {
    dir ??= quarantineDirFor(filePath);
    const result = isWorthIt ? quarantine(tier, filePath, dir) : { moved: [], failed: [] };
    onEvent('quarantine', { tier, dir, ...summaryOf(result) });
    return result.moved.length;
  };
  const hadLog = bytesIn(`${filePath}-wal`) > 0;
  // SQLite deletes a log without a main file. Who took that away, such as a virus scanner, may bring it back.
  if (hadLog && bytesIn(filePath) === 0) setAside('sidecars');
  // The process ended while a damaged file was replaced.
  if (!existsSync(filePath) && !putRenewedInPlace(filePath)) return notInPlace(null);

  function* attempt(after: RecoveryTier | null, rows?: number): Opening<OpenResult> {
    const refuse = (phase: DegradedRecord['phase'], corrupt: boolean, message?: string): OpenResult => {
      const degraded = { phase, corrupt, after };
      onEvent('degraded', { ...degraded, ...(message && { message }) });
      return { db: null, degraded, recoveredAfter: null };
    };
    // Closing a read-write connection folds the log into the main file. Were the log torn, that would carry its
    // bad pages into a good file, so the look comes first, through a connection that cannot write.
    const given = after === null ? trust : undefined;
    let isUnchecked = given === 'unchecked';
    if (!given && (yield* checked(filePath)) === 'corrupt') return refuse('probe', true);
    let opened = openAndMigrate(filePath, DB, BASE_PRAGMAS, (db) => {
      if (isUnchecked) foldLog(db, false);
      migrate(db);
    });
    if (opened.db === null && isDiskError(opened.error)) {
      // All that is written then goes into the main file at once.
      if (isUnchecked && (yield* checked(filePath)) === 'corrupt') return refuse('probe', true);
      isUnchecked = false;
      opened = openAndMigrate(filePath, DB, PRAGMAS_WITHOUT_LOG, migrate);
    }
    if (opened.db === null) {
      return refuse('open', isCorruptionError(opened.error), messageOf(opened.error));
    }
    if (after !== null) onEvent('recovered', { after, rows });
    return { db: opened.db, degraded: null, recoveredAfter: after, isUnchecked };
  }

  const opened = yield* attempt(null);
  if (!opened.degraded?.corrupt) return opened;

  // Nothing moves before all is copied: whenever the process ends, the next start finds the old files or the new one.
  const [rescued, ofMain, mainAlone] = ['.rescued', '.rescued-main', '.main-alone'].map(
    (suffix) => filePath + suffix,
  );
  const giveUp = () => {
    for (const copy of [rescued, ofMain, mainAlone]) removeStore(copy);
    return opened;
  };
  giveUp();
  // The log may hold the newest rows, so they are read with it in place.
  const withLog = yield* copied(filePath, rescued);
  // On a full disk the damaged file stays as it is, and the next start tries again.
  if (withLog === null) return opened;
  let { rows } = withLog;
  let isLogAside = false;
  if (hadLog && !withLog.isComplete) {
    if (!linkOrCopy(filePath, mainAlone)) return giveUp();
    const alone = yield* copied(mainAlone, ofMain);
    if (alone === null) return giveUp();
    const isSoundAlone = (yield* checked(mainAlone)) !== 'corrupt';
    // Windows removes no name of a file that is open.
    removeStore(mainAlone);
    // A log that only hides what the file has is torn, or belongs to another one.
    if (isSoundAlone && alone.rows >= withLog.rows) isLogAside = setAside('sidecars') > 0;
    if (isLogAside) {
      const withoutLog = yield* attempt('sidecars', alone.rows);
      if (!withoutLog.degraded?.corrupt) {
        giveUp();
        return withoutLog;
      }
    }
    if ((yield* copied(ofMain, rescued)) === null) return giveUp();
    rows = Math.max(rows, alone.rows);
  }
  renameSync(rescued, filePath + RENEWED);
  // The log goes together with its file, and is only reported on its own.
  if (!isLogAside) setAside('sidecars', false);
  if (setAside('all') === 0) {
    removeStore(filePath + RENEWED);
    return giveUp();
  }
  giveUp();
  if (!putRenewedInPlace(filePath)) return notInPlace('all');
  const renewed = yield* attempt('all', rows);
  if (!renewed.degraded?.corrupt || setAside('all') === 0) return renewed;
  return yield* attempt('all', 0);
}

/** Marks the complete copy of a damaged file, which takes its place once that has gone aside. */
const RENEWED = '.renewed';

/** False when there is one that can't be moved now. */
function putRenewedInPlace(filePath: string): boolean {
  try {
    if (existsSync(filePath + RENEWED)) renameSync(filePath + RENEWED, filePath);
    return true;
  } catch {
    return false;
  }
}

function notInPlace(after: RecoveryTier | null): OpenResult {
  return { db: null, degraded: { phase: 'open', corrupt: false, after }, recoveredAfter: null };
}

function removeStore(filePath: string): void {
  for (const suffix of ['', ...SIDECAR_SUFFIXES])
    orElse(() => rmSync(filePath + suffix, { force: true }), null);
}

/** Gives a file a second name, beside which there is no log. */
function linkOrCopy(from: string, to: string): boolean {
  try {
    linkSync(from, to);
    return true;
  } catch {
    return orElse(() => {
      // A link that is there already would be the very file that is copied.
      copyFileSync(from, to, constants.COPYFILE_EXCL);
      return true;
    }, false);
  }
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
  pragmas: string,
  migrate: OpenRequest['migrate'],
): { db: SqliteDatabase } | { db: null; error: unknown } {
  makePrivate(filePath);
  let db: SqliteDatabase | null = null;
  try {
    db = new DB(filePath);
    db.exec(pragmas);
    migrate(db);
    return { db };
  } catch (error) {
    // Windows refuses to move a file that is still open here.
    if (db && isCorruptionError(error)) closeUnfolded(db, DB);
    else closeQuietly(db);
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
  const besides = (suffixes: readonly string[]) => suffixes.map((suffix) => filePath + suffix);
  if (tier === 'sidecars') return moveAside(besides(LOG_SUFFIXES), dir, files);
  const main = moveAside([filePath], dir, files);
  // A file that is held keeps its log.
  if (main.failed.length > 0) return main;
  const { moved, failed } = moveAside(besides(SIDECAR_SUFFIXES), dir, files);
  return { moved: [...main.moved, ...moved], failed };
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
