import {
  existsSync,
  lstatSync,
  mkdirSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  statSync,
} from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import type { AppHost } from '../../platform/platform.ts';
import { replaceFileSync } from '../../utils/atomicFile.ts';
import { entryKeyFor, removeClaudeConfigEntry } from './clientConfig.ts';

type Computer = Pick<AppHost, 'os' | 'env' | 'paths'>;

function claudeConfigDir({ os, env, paths: { home } }: Computer): string {
  if (os === 'darwin') return join(home, 'Library', 'Application Support', 'Claude');
  if (os === 'win32') return join(env.APPDATA || join(home, 'AppData', 'Roaming'), 'Claude');
  return join(home, '.config', 'Claude');
}

export const claudeConfigPath = (computer: Computer) =>
  join(claudeConfigDir(computer), 'claude_desktop_config.json');

export function claudeDesktopInstalled(computer: Computer): boolean {
  const folder = claudeConfigDir(computer);
  if (existsSync(folder) && statSync(folder).isDirectory()) return true;
  return computer.os === 'darwin' && existsSync(join(computer.paths.systemApplications, 'Claude.app'));
}

/** Null only where there is no file. One that is busy or forbidden still holds the person's other servers. */
export function readClaudeConfig(computer: Computer): string | null {
  try {
    return readFileSync(claudeConfigPath(computer), 'utf8');
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null;
    throw error;
  }
}

/** The file may be a link into the person's dotfiles, also one whose target is still to be made. */
function behindLinks(path: string): string {
  if (existsSync(path)) return realpathSync(path);
  const isLink = lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink();
  return isLink ? behindLinks(resolve(dirname(path), readlinkSync(path))) : path;
}

/** The file keeps its mode: other servers' entries often hold keys. */
export function writeClaudeConfig(computer: Computer, text: string): void {
  mkdirSync(claudeConfigDir(computer), { recursive: true });
  const file = behindLinks(claudeConfigPath(computer));
  const mode = statSync(file, { throwIfNoEntry: false })?.mode;
  replaceFileSync(file, text, { mode, suffix: '.workmosaic-tmp' });
}

/** For a computer that reads no team any more. Text that doesn't parse is left alone. */
export function removeTeamEntry(computer: Computer): void {
  const result = removeClaudeConfigEntry(readClaudeConfig(computer), entryKeyFor('team'));
  if (result.ok && result.changed) writeClaudeConfig(computer, result.text);
}
