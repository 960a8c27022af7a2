/**
 * How files of records are kept: opening, recovery and checkpoints of a SQLite file, and ledgers of lines that
 * are appended and followed. It knows no table and no kind of record; those belong to the stores built on it.
 */

export { JsonlFollower, PIECE_BYTES } from './jsonlFollower.ts';
export { LineWriter } from './lineWriter.ts';
export {
  type SqliteDatabase,
  type SqliteEngine,
  type SqliteStatement,
  sqliteEngine,
} from './sqliteEngine.ts';
export type { CheckpointResult, StoreHealth } from './sqliteRecovery.ts';
export { StoreFile } from './storeFile.ts';
export type { ReadResult, WriteResult } from './storeResults.ts';
