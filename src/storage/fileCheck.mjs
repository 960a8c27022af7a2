import { closeSync, openSync, readSync, rmSync, statSync } from 'node:fs';

/**
 * What is done to a whole file, which takes seconds for a large one. Plain JavaScript, because a thread loads it as it
 * stands, from the sources too.
 */

const READ_AHEAD_BYTES = 1024 * 1024;
const MAX_ROWID = 2n ** 63n - 1n;
/** How many rows after a damaged one are tried one by one, before the steps grow. */
const PATIENT_TRIES = 2000;

const SQLITE_CORRUPT = 11;
const SQLITE_NOTADB = 26;
const CORRUPTION_MESSAGE = /database disk image is malformed|file is not a database|file is encrypted/i;

export function isCorruptionError(error) {
  if (!(error instanceof Error)) return false;
  const { code, errcode } = error;
  for (const value of [code, errcode]) {
    if (typeof value === 'string' && /^SQLITE_(CORRUPT|NOTADB)(_|$)/.test(value)) return true;
    // The low byte is the primary code.
    if (typeof value === 'number' && [SQLITE_CORRUPT, SQLITE_NOTADB].includes(value & 0xff)) return true;
  }
  return CORRUPTION_MESSAGE.test(error.message);
}

export function probeFile(filePath, DB) {
  let db = null;
  try {
    if ((statSync(filePath, { throwIfNoEntry: false })?.size ?? 0) === 0) return 'ok';
    db = new DB(filePath, { readonly: true });
    const [first] = db.pragma('quick_check(1)');
    return String(first?.quick_check).toLowerCase() === 'ok' ? 'ok' : 'corrupt';
  } catch (error) {
    return isCorruptionError(error) ? 'corrupt' : 'unknown';
  } finally {
    closeQuietly(db);
  }
}

/** SQLite reads a file page by page and all over the place, which a cold disk answers twenty times as slowly. */
export function readAhead(filePath, staysOpen) {
  let file;
  try {
    file = openSync(filePath, 'r');
    const buffer = Buffer.allocUnsafe(READ_AHEAD_BYTES);
    while (readSync(file, buffer, 0, buffer.length, null) > 0);
  } catch {
    // The check says what is wrong.
  } finally {
    if (file !== undefined && !staysOpen) closeSync(file);
  }
}

export function copyRows({ from, to }, DB) {
  const copied = { rows: 0, isComplete: true };
  let source = null;
  let target = null;
  try {
    target = new DB(to);
    source = new DB(from, { readonly: true });
    target.exec('BEGIN');
    const schema = readSchema(source, copied);
    const isTable = ({ type }) => type === 'table';
    // Unique indexes come before the rows, of which a damaged one may have let in the same twice.
    const isRule = ({ sql }) => /^CREATE\s+UNIQUE/i.test(sql);
    copySchema(schema.filter(isTable), target);
    copySchema(schema.filter(isRule), target);
    for (const { name } of schema.filter(isTable)) copyTable(name, source, target, copied);
    copySchema(
      schema.filter((entry) => !isTable(entry) && !isRule(entry)),
      target,
    );
    target.exec('COMMIT');
    return copied;
  } catch (error) {
    if (isCorruptionError(error)) return { rows: 0, isComplete: false };
    closeQuietly(target);
    // Half a copy is none: a full disk may have room at the next start.
    rmSync(to, { force: true });
    return null;
  } finally {
    closeQuietly(source);
    closeQuietly(target);
  }
}

function readSchema(source, copied) {
  try {
    // One damaged entry would otherwise hide every table. Nothing is written: the file is only open to read.
    source.unsafeMode(true);
    source.pragma('writable_schema = ON');
    return source
      .prepare("SELECT type, name, sql FROM sqlite_schema WHERE sql IS NOT NULL AND name NOT LIKE 'sqlite_%'")
      .all();
  } catch (error) {
    if (!isCorruptionError(error)) throw error;
    copied.isComplete = false;
    return [];
  }
}

function copySchema(entries, target) {
  for (const { name, sql } of entries) {
    try {
      const isThere = target.prepare('SELECT 1 FROM sqlite_schema WHERE name = ?').get(name);
      if (!isThere) target.exec(sql);
    } catch (error) {
      // What a damaged text describes is made anew when the store opens.
      if (error.code !== 'SQLITE_ERROR') throw error;
    }
  }
}

function copyTable(name, source, target, copied) {
  const table = `"${name.replaceAll('"', '""')}"`;
  let select;
  let insert;
  try {
    // The table itself has every row, whatever its indexes say.
    select = source
      .prepare(`SELECT rowid, * FROM ${table} NOT INDEXED WHERE rowid >= ? ORDER BY rowid`)
      .raw()
      .safeIntegers();
    const columns = select.columns().map(({ name: column }) => `"${column.replaceAll('"', '""')}"`);
    insert = target.prepare(
      `INSERT OR IGNORE INTO ${table} (rowid, ${columns.slice(1)}) VALUES (${columns.map(() => '?')})`,
    );
  } catch (error) {
    if (!isCorruptionError(error) && error.code !== 'SQLITE_ERROR') throw error;
    copied.isComplete = false;
    return;
  }
  for (let from = 0n; from !== null; ) {
    from = copyUntilDamage(select, insert, from, copied);
    if (from === null) return;
    copied.isComplete = false;
    from = nextReadable(select, from);
  }
}

/** Copies the rows from one on. Answers the number after the last that could be read, or null when none is left. */
function copyUntilDamage(select, insert, from, copied) {
  const rows = select.iterate(from);
  let next = from;
  for (;;) {
    let row;
    try {
      row = rows.next();
    } catch (error) {
      if (!isCorruptionError(error)) throw error;
      return next;
    }
    if (row.done) return null;
    insert.run(row.value);
    copied.rows += 1;
    next = row.value[0] + 1n;
  }
}

/** From which number on the rows can be read again, or null when all that follows is damaged. */
function nextReadable(select, from) {
  let unreadable = from - 1n;
  let step = 1n;
  for (let tries = 0; !canReadFrom(select, unreadable + step); tries++) {
    unreadable += step;
    if (tries > PATIENT_TRIES) step *= 2n;
    if (unreadable + step > MAX_ROWID) return null;
  }
  while (step > 1n) {
    const half = step / 2n;
    if (canReadFrom(select, unreadable + half)) {
      step = half;
    } else {
      unreadable += half;
      step -= half;
    }
  }
  return unreadable + 1n;
}

function canReadFrom(select, from) {
  try {
    select.get(from);
    return true;
  } catch (error) {
    if (isCorruptionError(error)) return false;
    throw error;
  }
}

export function closeQuietly(db) {
  try {
    db?.close();
  } catch {
    // A handle that cannot be closed has nothing left to lose.
  }
}
