import { closeSync, fchmodSync, fsyncSync, openSync, renameSync, rmSync, writeSync } from 'node:fs';
import { open, rename, rm } from 'node:fs/promises';

const PRIVATE = 0o600;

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
    await rename(temporary, path);
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => undefined);
    throw error;
  }
}

/**
 * `replaceFile` for the few callers that may not wait: start-up steps and the last write before an exit. Without
 * `flush` it doesn't hold the process until the disk has the bytes: they survive a crash, but no power failure.
 */
export function replaceFileSync(
  path: string,
  content: string | Uint8Array,
  { flush = true, suffix = '.tmp', mode }: { flush?: boolean; suffix?: string; mode?: number } = {},
): void {
  const temporary = path + suffix;
  try {
    const file = openSync(temporary, 'w', PRIVATE);
    try {
      const bytes = typeof content === 'string' ? Buffer.from(content) : content;
      for (let written = 0; written < bytes.length; ) written += writeSync(file, bytes, written);
      if (mode !== undefined) fchmodSync(file, mode & 0o777);
      if (flush) fsyncSync(file);
    } finally {
      closeSync(file);
    }
    renameSync(temporary, path);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}
