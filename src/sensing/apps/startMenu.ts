import { readdirSync, readFileSync } from 'node:fs';
import { join, win32 } from 'node:path';
import type { Environment } from '../../platform/platform.ts';

/** Shortcuts are looked for this many folders below the Start menu's programs. */
const MAX_SHORTCUT_DEPTH = 3;
const ENDING = '.lnk';

export interface Shortcut {
  name: string;
  /** The full path of the program that it starts; null where the file doesn't tell. */
  program: string | null;
  /** The arguments with which it starts that program. */
  arguments: string;
}

/** The shortcuts in the Start menus of everybody and of this person. A folder that can't be read holds none. */
export function readStartMenu(env: Environment): Shortcut[] {
  const allUsers = env.ProgramData || env.ALLUSERSPROFILE || 'C:\\ProgramData';
  return [allUsers, env.APPDATA].flatMap((folder) =>
    folder ? shortcutsIn(join(folder, 'Microsoft', 'Windows', 'Start Menu', 'Programs')) : [],
  );
}

/** What isn't one has its name in the person's language: "GIMP deinstallieren", "Versionshinweise". */
export function startsApplication({ program, arguments: given }: Shortcut): boolean {
  const file = win32.basename(program ?? '').toLowerCase();
  if (/\.(?:chm|html?|md|pdf|rtf|txt)$/.test(file)) return false;
  if (file === 'msiexec.exe') return !/(?:^|\s)[/-](?:x|uninstall)/i.test(given);
  return !/unins(?:t|\d)|^unwise/.test(file) && !/(?:^|\s)[/-]+(?:uninstall|removeonly)\b/i.test(given);
}

function shortcutsIn(folder: string, depth = 0): Shortcut[] {
  return list(folder).flatMap((entry) => {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) return depth < MAX_SHORTCUT_DEPTH ? shortcutsIn(path, depth + 1) : [];
    if (!entry.name.endsWith(ENDING)) return [];
    return [{ name: entry.name.slice(0, -ENDING.length), ...targetOf(path) }];
  });
}

function list(folder: string) {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch {
    return [];
  }
}

function targetOf(path: string): Omit<Shortcut, 'name'> {
  try {
    return readShellLink(readFileSync(path));
  } catch {
    return { program: null, arguments: '' };
  }
}

const HEADER_BYTES = 0x4c;
const HAS_ID_LIST = 0x01;
const HAS_LINK_INFO = 0x02;
const HAS_ARGUMENTS = 0x20;
const IS_UNICODE = 0x80;
/** Name, relative path and working folder come before the arguments. */
const EARLIER_TEXTS = [0x04, 0x08, 0x10];
const LOCAL_PATH = 0x01;
/** From this length on, the link's place is also given in UTF-16. */
const LONG_LINK_INFO_HEADER = 0x24;

/** The parts of a shortcut's file that tell what it starts. Throws where the file is cut short. */
export function readShellLink(file: Buffer): Omit<Shortcut, 'name'> {
  if (file.readUInt32LE(0) !== HEADER_BYTES) return { program: null, arguments: '' };
  const flags = file.readUInt32LE(0x14);
  let at = HEADER_BYTES;
  if (flags & HAS_ID_LIST) at += 2 + file.readUInt16LE(at);

  let program: string | null = null;
  if (flags & HAS_LINK_INFO) {
    const size = file.readUInt32LE(at);
    program = localPathIn(file.subarray(at, at + size));
    at += size;
  }

  const bytesPerCharacter = flags & IS_UNICODE ? 2 : 1;
  for (const text of EARLIER_TEXTS) if (flags & text) at += 2 + file.readUInt16LE(at) * bytesPerCharacter;
  if (!(flags & HAS_ARGUMENTS)) return { program, arguments: '' };
  const length = file.readUInt16LE(at) * bytesPerCharacter;
  const encoding = bytesPerCharacter === 2 ? 'utf16le' : 'latin1';
  return { program, arguments: textBefore0(file.toString(encoding, at + 2, at + 2 + length)) };
}

function localPathIn(info: Buffer): string | null {
  if (!(info.readUInt32LE(8) & LOCAL_PATH)) return null;
  if (info.readUInt32LE(4) >= LONG_LINK_INFO_HEADER) {
    const textAt = (at: number) => textBefore0(info.toString('utf16le', info.readUInt32LE(at)));
    return textAt(0x1c) + textAt(0x20);
  }
  const textAt = (at: number) => textBefore0(info.toString('latin1', info.readUInt32LE(at)));
  return textAt(0x10) + textAt(0x18);
}

const textBefore0 = (text: string) => text.split('\0', 1)[0].trim();
