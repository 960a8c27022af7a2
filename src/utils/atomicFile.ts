import {
  closeSync,
  existsSync,
  fchmodSync,
  fsyncSync,
  ftruncateSync,
  openSync,
  readFileSync,
  renameSync,
  rmSync,
  writeSync,
} from 'node:fs';
import { open, rename, rm } from 'node:fs/promises';
import { setTimeout as delay } from 'node:timers/promises';

const PRIVATE = 0o600;

/** Windows refuses to replace a file that something else has open, such as a virus scanner. That takes a moment. */
const isHeld = (error: unknown) =>
  ['EPERM', 'EACCES', 'EBUSY'].includes((error as NodeJS.ErrnoException).code ?? '');
export const isDiskFull = (error: unknown): boolean =>
  ['ENOSPC', 'EDQUOT'].includes((error as NodeJS.ErrnoException).code ?? '');
const RETRY_AFTER_MS = [10, 20, 50, 100, 200, 400];
/** Fewer tries, because the whole process waits meanwhile. */
const RETRY_SYNC_AFTER_MS = [10, 20];

async function moveOver(temporary: string, path: string): Promise<void> {
  for (const delayMs of [...RETRY_AFTER_MS, null]) {
    try {
      await rename(temporary, path);
      return;
    } catch (error) {
      if (delayMs === null || !isHeld(error)) throw error;
      await delay(delayMs);
    }
  }
}

function moveOverSync(temporary: string, path: string): void {
  for (const delayMs of [...RETRY_SYNC_AFTER_MS, null]) {
    try {
      renameSync(temporary, path);
      return;
    } catch (error) {
      if (delayMs === null || !isHeld(error)) throw error;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, delayMs);
    }
  }
}

/**
 * Replaces a file's whole content through a temporary file beside it, so that a reader, or the next start after
 * a crash, finds either the old content or the new one. The file is readable by its owner alone.
 */
export async function replaceFile(path: string, content: string | Uint8Array): Promise<void> {
  const temporary = `${path}.tmp`;
  try {
    const file = await open(temporary, 'w', PRIVATE);
    try {
      await file.writeFile(content);
      await file.sync();
    } finally {
      await file.close();
    }
    await moveOver(temporary, path);
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => undefined);
    throw error;
  }
}

function writeWhole(file: number, bytes: Uint8Array): void {
  for (let written = 0; written < bytes.length; ) {
    written += writeSync(file, bytes, written, bytes.length - written, written);
  }
}

/** Puts the old content back when the new one doesn't fit in its place. */
function overwriteSync(path: string, bytes: Uint8Array): void {
  const old = readFileSync(path);
  const file = openSync(path, 'r+');
  const fill = (content: Uint8Array) => {
    writeWhole(file, content);
    ftruncateSync(file, content.length);
    fsyncSync(file);
  };
  try {
    fill(bytes);
  } catch (error) {
    fill(old);
    throw error;
  } finally {
    closeSync(file);
  }
}

export interface ReplaceOptions {
  /** Without it the process isn't held until the disk has the bytes: they survive a crash, but no power failure. */
  flush?: boolean;
  suffix?: string;
  mode?: number;
  /**
   * The old content is worth nothing any more, such as a token that was good for one use. So on a full disk, which has
   * no room for a second file, the new content is written over it.
   */
  isOldSpent?: boolean;
}

/** `replaceFile` for the few callers that may not wait: start-up steps and the last write before an exit. */
export function replaceFileSync(
  path: string,
  content: string | Uint8Array,
  { flush = true, suffix = '.tmp', mode, isOldSpent = false }: ReplaceOptions = {},
): void {
  const temporary = path + suffix;
  const bytes = typeof content === 'string' ? Buffer.from(content) : content;
  try {
    const file = openSync(temporary, 'w', PRIVATE);
    try {
      writeWhole(file, bytes);
      if (mode !== undefined) fchmodSync(file, mode & 0o777);
      if (flush) fsyncSync(file);
    } finally {
      closeSync(file);
    }
    moveOverSync(temporary, path);
  } catch (error) {
    rmSync(temporary, { force: true });
    if (!isOldSpent || !isDiskFull(error) || !existsSync(path)) throw error;
    overwriteSync(path, bytes);
  }
}
