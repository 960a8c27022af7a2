import {
  closeSync,
  copyFileSync,
  existsSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { orElse } from '@workmosaic/shared';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { isPrivate } from '../utils/testing/isPrivate.ts';
import { readAhead } from './fileCheck.mjs';
import { type SqliteDatabase, sqliteEngine } from './sqliteEngine.ts';
import {
  checkpointDb,
  isCorruptionError,
  moveAside,
  openLargeWithRecovery,
  openWithRecovery,
  probeFile,
  quarantineDirFor,
  type RecoveryEvent,
} from './sqliteRecovery.ts';

const DB = sqliteEngine()!;
const PAGE_BYTES = 4096;

let folder: string;
let filePath: string;
const handles: SqliteDatabase[] = [];

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'recovery-'));
  filePath = join(folder, 'store.sqlite');
});

afterEach(() => {
  for (const db of handles.splice(0)) db.close();
  rmSync(folder, { recursive: true, force: true });
});

const migrate = (db: SqliteDatabase) => {
  db.exec('CREATE TABLE IF NOT EXISTS notes (id TEXT PRIMARY KEY, text TEXT)');
};

/** A store of `rows` rows, folded completely into its main file. */
function fill(path: string, rows: number): SqliteDatabase {
  const db = new DB(path);
  db.exec('PRAGMA journal_mode = WAL');
  migrate(db);
  const insert = db.prepare('INSERT INTO notes VALUES (?, ?)');
  db.transaction(() => {
    for (let id = 0; id < rows; id++) insert.run(`${basename(path)}-${id}`, 'x'.repeat(300));
  })();
  db.pragma('wal_checkpoint(TRUNCATE)');
  return db;
}

/** Lays the log of another store beside a good file: valid by itself, nonsense for that file. */
function layForeignLog(path: string): void {
  const other = join(folder, 'other.sqlite');
  const db = fill(other, 400);
  db.exec("DELETE FROM notes WHERE id > 'other.sqlite-2'");
  copyFileSync(`${other}-wal`, `${path}-wal`);
  db.close();
  rmSync(other, { force: true });
}

function damageInside(path: string): void {
  const bytes = readFileSync(path);
  bytes.fill(0x41, 3 * PAGE_BYTES, 9 * PAGE_BYTES);
  writeFileSync(path, bytes);
}

/** What is found of so many rows when each is asked for by its number. */
function readOneByOne(path: string, rows: number): unknown[] {
  const db = new DB(path, { readonly: true });
  const row = db.prepare('SELECT id FROM notes NOT INDEXED WHERE rowid = ?').pluck();
  const ids = Array.from({ length: rows }, (_, index) => orElse(() => row.get(index + 1), undefined));
  db.close();
  return ids.filter((id) => id !== undefined);
}

/** Four of the rows are no longer in the index, which nothing but a check notices. */
function cutIndexShort(path: string): void {
  const reader = new DB(path, { readonly: true });
  const page = reader.prepare("SELECT rootpage FROM sqlite_schema WHERE name = 'notes_text'").pluck().get();
  reader.close();
  const bytes = readFileSync(path);
  bytes.writeUInt16BE(3, (Number(page) - 1) * PAGE_BYTES + 3);
  writeFileSync(path, bytes);
}

function misplaceIndex(path: string): void {
  const db = new DB(path);
  db.unsafeMode(true);
  db.exec("PRAGMA writable_schema = ON; UPDATE sqlite_schema SET rootpage = 999 WHERE name = 'notes_text'");
  handles.push(db);
}

function open(onMigrate: (db: SqliteDatabase) => void = migrate) {
  const events: [RecoveryEvent, Record<string, unknown>][] = [];
  const result = openWithRecovery({
    filePath,
    DB,
    migrate: onMigrate,
    onEvent: (kind, props) => events.push([kind, props]),
  });
  if (result.db !== null) handles.push(result.db);
  const rows = result.db?.prepare('SELECT COUNT(*) FROM notes').pluck().get();
  return { ...result, events, rows };
}

describe('openWithRecovery', () => {
  it('creates a new store that only its owner can read', () => {
    expect(open()).toMatchObject({ degraded: null, recoveredAfter: null, events: [], rows: 0 });
    expect(isPrivate(filePath)).toBe(true);
  });

  it('sets a torn log aside unchanged and keeps every row of the main file', () => {
    fill(filePath, 50).close();
    layForeignLog(filePath);
    const [main, log] = [readFileSync(filePath), readFileSync(`${filePath}-wal`)];
    let mainWhenMoved: Buffer | undefined;
    const result = open((db) => {
      mainWhenMoved ??= readFileSync(filePath);
      migrate(db);
    });
    expect(result).toMatchObject({ degraded: null, recoveredAfter: 'sidecars', rows: 50 });
    expect(result.events.map(([kind, { tier, after }]) => [kind, tier ?? after])).toEqual([
      ['degraded', null],
      ['quarantine', 'sidecars'],
      ['recovered', 'sidecars'],
    ]);
    expect(mainWhenMoved).toEqual(main);
    const dir = String(result.events[1][1].dir);
    expect(readFileSync(join(dir, 'store.sqlite-wal'))).toEqual(log);
  });

  it('sets a damaged main file aside and keeps every row that can be read of it', () => {
    fill(filePath, 400).close();
    damageInside(filePath);
    const looked = join(folder, 'looked.sqlite');
    copyFileSync(filePath, looked);
    const ids = readOneByOne(looked, 400);
    const damaged = readFileSync(filePath);
    const result = open();
    expect(result).toMatchObject({ degraded: null, recoveredAfter: 'all' });
    // Six pages of a dozen rows each are gone, in the middle of the file.
    const kept = result.db?.prepare('SELECT id FROM notes ORDER BY rowid').pluck().all() ?? [];
    expect(kept.length).toBeGreaterThan(320);
    expect(kept).toEqual(ids);
    expect(result.events.at(-1)).toEqual(['recovered', { after: 'all', rows: kept.length }]);
    expect(result.events[1]).toEqual([
      'quarantine',
      { tier: 'sidecars', moved: 0, failed: 0, dir: expect.any(String) },
    ]);
    expect(readFileSync(join(String(result.events[2][1].dir), 'store.sqlite'))).toEqual(damaged);
  });

  it.each([
    { what: 'an index lacks rows', before: cutIndexShort },
    { what: 'the schema misplaces an index', after: misplaceIndex },
  ])(
    'loses no row when $what, nor those in the log alone, wherever the program ends',
    async ({ before, after }) => {
      const killed = join(folder, 'killed.sqlite');
      fill(killed, 7).exec('CREATE INDEX notes_text ON notes (text)').close();
      before?.(killed);
      const db = new DB(killed);
      handles.push(db);
      const insert = db.prepare('INSERT INTO notes VALUES (?, ?)');
      for (let id = 0; id < 5; id++) insert.run(`late-${id}`, 'x');
      after?.(killed);
      for (const suffix of ['', '-wal']) copyFileSync(killed + suffix, filePath + suffix);
      const left = ['', '-wal'].map((suffix) => readFileSync(filePath + suffix));
      for (const steps of [1, 2, 3]) {
        let done = 0;
        await openLargeWithRecovery({ filePath, DB, migrate, isWanted: () => ++done < steps });
      }
      const result = open();
      expect(result).toMatchObject({ degraded: null, rows: 12 });
      expect(result.db?.pragma('integrity_check', { simple: true })).toBe('ok');
      const aside = readdirSync(folder).find((name) => name.startsWith('corrupt-quarantine-'))!;
      expect(
        ['', '-wal'].map((suffix) => readFileSync(join(folder, aside, `store.sqlite${suffix}`))),
      ).toEqual(left);
    },
  );

  it('takes the copy of a damaged file that the end of the process kept from its place', () => {
    fill(`${filePath}.renewed`, 5).close();
    expect(open()).toMatchObject({ degraded: null, rows: 5 });
    expect(existsSync(`${filePath}.renewed`)).toBe(false);
  });

  it('keeps the log of a main file that is gone', () => {
    const db = fill(join(folder, 'whole.sqlite'), 5);
    migrate(db);
    db.exec("INSERT INTO notes VALUES ('latest', 'x')");
    copyFileSync(join(folder, 'whole.sqlite-wal'), `${filePath}-wal`);
    db.close();
    const log = readFileSync(`${filePath}-wal`);
    const result = open();
    expect(result).toMatchObject({ degraded: null, recoveredAfter: null, rows: 0 });
    expect(result.events.map(([kind, { moved }]) => [kind, moved])).toEqual([['quarantine', 1]]);
    expect(readFileSync(join(String(result.events[0][1].dir), 'store.sqlite-wal'))).toEqual(log);
  });

  it('closes the handle and climbs when the damage shows only while migrating', () => {
    fill(filePath, 5).close();
    let handle: SqliteDatabase | undefined;
    const result = open((db) => {
      if (handle === undefined) {
        handle = db;
        throw Object.assign(new Error('database disk image is malformed'), { code: 'SQLITE_CORRUPT' });
      }
      migrate(db);
    });
    expect(handle?.open).toBe(false);
    expect(result).toMatchObject({ recoveredAfter: 'all', rows: 5 });
  });

  it('leaves a locked file where it is', () => {
    fill(filePath, 5).close();
    const result = open(() => {
      throw Object.assign(new Error('database is locked'), { code: 'SQLITE_BUSY' });
    });
    expect(result).toMatchObject({ db: null, degraded: { phase: 'open', corrupt: false, after: null } });
    expect(result.events).toHaveLength(1);
    expect(readdirSync(folder)).toEqual(['store.sqlite']);
    expect(open().rows).toBe(5);
  });
});

it.each([
  ['SQLITE_CORRUPT_VTAB', 'x', true],
  ['SQLITE_NOTADB', 'x', true],
  [779, 'x', true],
  [5, 'database is locked', false],
  ['SQLITE_READONLY', 'attempt to write a readonly database', false],
  ['SQLITE_CANTOPEN', 'unable to open database file', false],
  [1, 'File is not a Database', true],
])('code %s with "%s" means damage: %s', (code, message, expected) => {
  expect(isCorruptionError(Object.assign(new Error(message), { code }))).toBe(expected);
  expect(isCorruptionError(Object.assign(new Error(message), { errcode: code }))).toBe(expected);
  expect(isCorruptionError({ code, message })).toBe(false);
});

it('takes an absent or empty file for a good one', () => {
  expect(probeFile(filePath, DB)).toBe('ok');
  writeFileSync(filePath, '');
  expect(probeFile(filePath, DB)).toBe('ok');
  writeFileSync(filePath, 'no database at all, but long enough to be read as one'.repeat(100));
  expect(probeFile(filePath, DB)).toBe('corrupt');
});

it('names the quarantine by the local time', () => {
  expect(basename(quarantineDirFor(filePath, new Date(2026, 2, 5, 7, 8, 9)))).toBe(
    'corrupt-quarantine-20260305-070809',
  );
});

describe('moveAside', () => {
  it('never replaces what was set aside before', () => {
    const dir = join(folder, 'aside');
    for (const content of ['first', 'second', 'third']) {
      writeFileSync(`${filePath}-wal`, content);
      expect(moveAside([`${filePath}-wal`, `${filePath}-shm`], dir).moved).toHaveLength(1);
    }
    const kept = ['', '2', '3'].map((sub) => readFileSync(join(dir, sub, 'store.sqlite-wal'), 'utf8'));
    expect(kept).toEqual(['first', 'second', 'third']);
  });

  it('copies where a rename is refused, and reports what cannot be moved at all', async () => {
    const files = await import('node:fs');
    const refuse = vi.fn(() => {
      throw new Error('refused');
    });
    writeFileSync(filePath, 'content');
    const dir = join(folder, 'aside');
    const held = moveAside([filePath], dir, { ...files, renameSync: refuse, copyFileSync: refuse });
    expect(held).toEqual({ moved: [], failed: [{ file: filePath, message: 'refused' }] });
    expect(moveAside([filePath], dir, { ...files, renameSync: refuse }).moved).toEqual([
      join(dir, 'store.sqlite'),
    ]);
    expect(existsSync(filePath)).toBe(false);
  });
});

it('reports a log that a reader keeps from being folded in', () => {
  const db = fill(filePath, 5);
  handles.push(db);
  const reader = new DB(filePath, { readonly: true });
  reader.exec('BEGIN');
  reader.prepare('SELECT COUNT(*) FROM notes').get();
  db.exec("INSERT INTO notes VALUES ('later', 'x')");
  expect(checkpointDb(db)).toMatchObject({ busy: 1, walFrames: expect.any(Number) });
  reader.close();
  const free = checkpointDb(db);
  expect(free).toMatchObject({ busy: 0 });
  expect(free.checkpointed).toBe(free.walFrames);
  db.close();
  expect(checkpointDb(handles.pop()!)).toMatchObject({ busy: null, error: expect.any(String) });
});

it('keeps no file open that opens and then cannot be read', () => {
  const nextHandle = () => {
    const handle = openSync(filePath, 'r');
    closeSync(handle);
    return handle;
  };
  writeFileSync(filePath, 'rows');
  const next = nextHandle();
  const read = vi.spyOn(Buffer, 'allocUnsafe').mockImplementation(() => {
    throw new Error('EIO');
  });
  readAhead(filePath);
  read.mockRestore();
  expect(nextHandle()).toBe(next);
});
