import type { Dirent } from 'node:fs';
import { readdir, readFile, stat } from 'node:fs/promises';

const MAX_FILE_BYTES = 32 * 1024 * 1024;

/**
 * The text of a file that somebody else made; empty when it can't be read. Only a plain file is opened: a pipe or a
 * device in its place would never end.
 */
export async function readFoundFile(path: string): Promise<string> {
  try {
    const status = await stat(path);
    return status.isFile() && status.size <= MAX_FILE_BYTES ? await readFile(path, 'utf8') : '';
  } catch {
    return '';
  }
}

/** Null when the folder can't be read. */
export function listFolder(path: string): Promise<Dirent[] | null> {
  return readdir(path, { withFileTypes: true }).catch(() => null);
}
