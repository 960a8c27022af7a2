import { readFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { messageOf, orElse } from '@workmosaic/shared';
import { type ReplaceOptions, replaceFileSync } from './atomicFile.ts';
import { isMissing, onceReleased, onceReleasedSync } from './heldFiles.ts';

/**
 * A file that the program keeps is there, but can't be read now. It is neither absent nor damaged: what it says still
 * holds, and nothing may be written over it.
 */
export class UnreadableFile extends Error {
  readonly path: string;

  constructor(path: string, cause: unknown) {
    super(`${path} can't be read now: ${messageOf(cause)}`, { cause });
    this.path = path;
  }
}

/** Null only where there is no file. Fails with `UnreadableFile` when it can't be read, even after a moment. */
export async function readStoredFile(path: string): Promise<Buffer | null> {
  try {
    return await onceReleased(() => readFile(path));
  } catch (error) {
    return absentOrThrow(path, error);
  }
}

/**
 * `readStoredFile` for callers that may not wait. The whole process is held for some 30 ms when the file is; whoever
 * looks again and again needs no such patience.
 */
export function readStoredFileSync(path: string, { isPatient = true } = {}): Buffer | null {
  const read = () => readFileSync(path);
  try {
    return isPatient ? onceReleasedSync(read) : read();
  } catch (error) {
    return absentOrThrow(path, error);
  }
}

/** The text of a file. Some editors begin one with a byte-order mark, which no JSON may begin with. */
export const textIn = (stored: Uint8Array): string => new TextDecoder().decode(stored);

export function isReadableNowSync(path: string): boolean {
  return orElse(() => readStoredFileSync(path, { isPatient: false }), undefined) !== undefined;
}

/** One look, for whoever waits for a file that couldn't be read. */
export async function isReadableNow(path: string): Promise<boolean> {
  try {
    await readFile(path);
    return true;
  } catch (error) {
    return isMissing(error);
  }
}

function absentOrThrow(path: string, error: unknown): null {
  if (isMissing(error)) return null;
  throw new UnreadableFile(path, error);
}

/**
 * A small file that one service reads once and writes back whole. While it is there but can't be read, the service
 * works with what it has in memory, and each write tries to read it first.
 */
export class KeptFile {
  readonly path: string;
  readonly #takeIn: (text: string) => void;
  #isRead = false;
  #wasTried = false;

  /** `takeIn` gets what the file holds, once. That may be late: what is in memory by then is newer. */
  constructor(path: string, takeIn: (text: string) => void) {
    this.path = path;
    this.#takeIn = takeIn;
  }

  get isRead(): boolean {
    return this.#isRead;
  }

  /** Fails with `UnreadableFile`. */
  read(): void {
    if (this.#isRead) return;
    const isPatient = !this.#wasTried;
    this.#wasTried = true;
    const stored = readStoredFileSync(this.path, { isPatient });
    this.#isRead = true;
    if (stored !== null) this.#takeIn(textIn(stored));
  }

  /** Reads the file unless that was done. False when it can't be read yet. */
  tryToRead(): boolean {
    try {
      this.read();
      return true;
    } catch (error) {
      console.warn('[STORED-FILE]', messageOf(error));
      return false;
    }
  }

  /** Asks for the content once the file was read. Fails when it can't be read yet, as when it can't be written. */
  write(content: () => string, options?: ReplaceOptions): void {
    this.read();
    replaceFileSync(this.path, content(), options);
  }
}
