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
import { onceReleased, onceReleasedSync } from './heldFiles.ts';

const PRIVATE = 0o600;

export const isDiskFull = (error: unknown): boolean =>
  ['ENOSPC', 'EDQUOT'].includes((error as NodeJS.ErrnoException).code ?? '');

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
    await onceReleased(() => rename(temporary, path));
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
    onceReleasedSync(() => renameSync(temporary, path));
  } catch (error) {
    rmSync(temporary, { force: true });
    if (!isOldSpent || !isDiskFull(error) || !existsSync(path)) throw error;
    overwriteSync(path, bytes);
  }
}
