import type { Dirent } from 'node:fs';
import { lstat, open, readdir, readFile, readlink } from 'node:fs/promises';
import nodePath from 'node:path';
import { equalsIgnoreCase } from '@workmosaic/shared';

/** Git's own limit for a `.git` file. The other small files of a repository stay far below it too. */
const MAX_FILE_BYTES = 1024 * 1024;
const CHUNK_BYTES = 256 * 1024;
const MAX_LINKS = 40;

/** What Windows takes for a device, in any folder and with any ending. */
const WINDOWS_DEVICE = /^(?:con|prn|aux|nul|conin\$|conout\$|com[\d¹²³]|lpt[\d¹²³]) *(?:[.:]|$)/i;
/** Folders of macOS and Linux whose entries are devices, or other computers that are asked once a name is looked up. */
const POSIX_DEVICES = /^\/(?:dev|proc|net|Network)(?:\/|$)/;
/** How Windows writes the target of a drive that is mounted in a folder. */
const WINDOWS_VOLUME = /^\\\\\?\\Volume\{/i;

/**
 * Whether a path that a found file or link names leads to another computer or to a device. Windows offers the person's
 * password to any computer whose files are looked up. Where the search itself runs on a share, that share is no other.
 */
export function leadsAway(target: string, from: string, path = nodePath): boolean {
  const full = path.resolve(from, target);
  if (/^[\\/]{2}/.test(target) && !WINDOWS_VOLUME.test(target)) {
    const { root } = path.parse(full);
    return !root.startsWith('\\\\') || !equalsIgnoreCase(root, path.parse(from).root);
  }
  return path.sep === '/'
    ? POSIX_DEVICES.test(full)
    : full.split(path.sep).some((name) => WINDOWS_DEVICE.test(name));
}

/**
 * The path that remains when all links on the way are followed, whether or not anything is there. Null where a link
 * leads away; what lies behind that link is never asked for.
 */
export async function followLinks(path: string): Promise<string | null> {
  let full = nodePath.resolve(path);
  for (let links = 0; links < MAX_LINKS; links++) {
    const followed = await followFirstLink(full);
    if (followed === full) return full;
    if (followed === null) return null;
    full = followed;
  }
  return null;
}

async function followFirstLink(full: string): Promise<string | null> {
  let at = nodePath.parse(full).root;
  const names = full.slice(at.length).split(nodePath.sep).filter(Boolean);
  for (const [index, name] of names.entries()) {
    const target = await readlink(nodePath.join(at, name)).catch(() => null);
    if (target !== null) {
      return leadsAway(target, at) ? null : nodePath.resolve(at, target, ...names.slice(index + 1));
    }
    at = nodePath.join(at, name);
  }
  return full;
}

/** The text of a small file that somebody else made; empty when it can't be read. */
export async function readFoundFile(path: string): Promise<string> {
  const real = await followLinks(path);
  const status = real === null ? null : await lstat(real).catch(() => null);
  // A pipe or a device in its place would never end.
  return real && status?.isFile() && status.size <= MAX_FILE_BYTES
    ? readFile(real, 'utf8').catch(() => '')
    : '';
}

/** How many bytes may still be read. Files that are read together share one. */
export interface Allowance {
  bytes: number;
}

/**
 * Hands over the lines of a file that somebody else made, one piece of the file at a time. No link may lead to it. Stops
 * where the allowance ends, which is then below zero. Letters outside ASCII come out wrong. Fails while something else
 * holds the file, such as a virus scanner.
 */
export async function readFoundLines(
  path: string,
  allowance: Allowance,
  take: (line: string) => void,
): Promise<void> {
  const status = await lstat(path).catch(() => null);
  const file = status?.isFile() ? await open(path).catch(nullUnlessHeld) : null;
  if (!status || !file) return;
  try {
    const buffer = Buffer.allocUnsafe(Math.min(CHUNK_BYTES, status.size + 1));
    let rest = '';
    while (allowance.bytes >= 0) {
      const { bytesRead } = await file.read(buffer, 0, buffer.length);
      if (bytesRead === 0) break;
      allowance.bytes -= bytesRead;
      const lines = (rest + buffer.toString('latin1', 0, bytesRead)).split('\n');
      rest = lines.pop()!;
      for (const line of lines) take(line);
      // No line of a reflog is this long.
      if (rest.length > CHUNK_BYTES) rest = '';
    }
    if (rest) take(rest);
  } catch {
    // What can't be read to its end counts as far as it was read.
  } finally {
    await file.close();
  }
}

/** The whole of a file that somebody else made. Null where there is none, or where it is larger than the allowance. */
export async function readFoundBytes(path: string, allowance: Allowance): Promise<Buffer | null> {
  const status = await lstat(path).catch(() => null);
  if (!status?.isFile()) return null;
  allowance.bytes -= status.size;
  return allowance.bytes < 0 ? null : readFile(path).catch(nullUnlessHeld);
}

function nullUnlessHeld(error: NodeJS.ErrnoException): null {
  if (error.code === 'EBUSY') throw error;
  return null;
}

/** Null when the folder can't be read. */
export function listFolder(path: string): Promise<Dirent[] | null> {
  return readdir(path, { withFileTypes: true }).catch(() => null);
}
