import { createRequire } from 'node:module';
import { messageOf } from '@workmosaic/shared';
import type BetterSqlite3 from 'better-sqlite3';
import { logToFile } from '../utils/logToFile.ts';

export type SqliteDatabase = BetterSqlite3.Database;
export type SqliteStatement = BetterSqlite3.Statement<unknown[], unknown>;
export type SqliteEngine = new (
  filePath: string,
  /** `timeout` is how many milliseconds a lock is waited for. */
  options?: { readonly?: boolean; timeout?: number },
) => SqliteDatabase;

let engine: SqliteEngine | null | undefined;

/**
 * The SQLite engine of every store, or null where this installation has none that runs. Looked up once per
 * process: the native part only shows that it works when a database is opened. The log tells why there is none.
 */
export function sqliteEngine(): SqliteEngine | null {
  if (engine === undefined) {
    try {
      const Database: SqliteEngine = createRequire(import.meta.url)('better-sqlite3');
      new Database(':memory:').close();
      engine = Database;
    } catch (error) {
      engine = null;
      const failure = `[STORAGE] SQLite does not load: ${messageOf(error)}`;
      console.error(failure);
      logToFile(failure);
    }
  }
  return engine;
}
