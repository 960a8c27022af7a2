import type { SqliteDatabase, SqliteEngine } from './sqliteEngine.ts';

export type FileState = 'ok' | 'corrupt' | 'unknown';

export interface CopiedRows {
  rows: number;
  /** False when a part of the file could not be read. */
  isComplete: boolean;
}

/** Whether the file itself is bad. Engines give the result code as a name or as a number, extended or not. */
export function isCorruptionError(error: unknown): boolean;

/** Judges a file without changing it; "unknown" when the look itself failed for another reason than damage. */
export function probeFile(filePath: string, DB: SqliteEngine): FileState;

/** Brings a file into the system's memory, from where the check reads it. */
export function readAhead(filePath: string, staysOpen?: boolean): void;

/**
 * Copies all rows that can be read into another file, which may hold some of them already. Changes nothing in the
 * first. Null when the copy could not be written.
 */
export function copyRows(files: { from: string; to: string }, DB: SqliteEngine): CopiedRows | null;

export function closeQuietly(db: SqliteDatabase | null): void;
