import {
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  statSync,
} from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { orElse } from '@workmosaic/shared';
import type { AppHost } from '../../platform/platform.ts';
import { replaceFileSync } from '../../utils/atomicFile.ts';
import { isMissing } from '../../utils/heldFiles.ts';
import { entryKeyFor, removeClaudeConfigEntry } from './clientConfig.ts';

type Computer = Pick<AppHost, 'os' | 'env' | 'paths'>;

/** Where Windows keeps the files of an application that was installed from a package. */
function packagedConfigDir({ os, env, paths: { home } }: Computer): string | null {
  if (os !== 'win32') return null;
  const packages = join(env.LOCALAPPDATA || join(home, 'AppData', 'Local'), 'Packages');
  const claude = orElse(() => readdirSync(packages), []).find((name) => /^claude_/i.test(name));
  return claude ? join(packages, claude, 'LocalCache', 'Roaming', 'Claude') : null;
}

function ordinaryConfigDir({ os, env, paths: { home } }: Computer): string {
  if (os === 'darwin') return join(home, 'Library', 'Application Support', 'Claude');
  if (os === 'win32') return join(env.APPDATA || join(home, 'AppData', 'Roaming'), 'Claude');
  return join(home, '.config', 'Claude');
}

const CONFIG_FILE = 'claude_desktop_config.json';
const claudeConfigDir = (computer: Computer) => packagedConfigDir(computer) ?? ordinaryConfigDir(computer);
export const claudeConfigPath = (computer: Computer) => join(claudeConfigDir(computer), CONFIG_FILE);

export function claudeDesktopInstalled(computer: Computer): boolean {
  if (packagedConfigDir(computer)) return true;
  const folder = ordinaryConfigDir(computer);
  if (existsSync(folder) && statSync(folder).isDirectory()) return true;
  const { os, paths } = computer;
  return os === 'darwin' && paths.systemApplications.some((each) => existsSync(join(each, 'Claude.app')));
}

/**
 * Null only where there is no file. A file that can't be read throws: it still holds the person's other servers. A
 * packaged Claude goes on reading an earlier one's file until it has its own, which therefore begins with that text.
 */
export function readClaudeConfig(computer: Computer): string | null {
  const earlier = join(ordinaryConfigDir(computer), CONFIG_FILE);
  return readIfThere(claudeConfigPath(computer)) ?? readIfThere(earlier);
}

function readIfThere(file: string): string | null {
  try {
    return readFileSync(file, 'utf8');
  } catch (error) {
    if (isMissing(error)) return null;
    throw error;
  }
}

/** Where the file really lies: it may be a link into the person's dotfiles, even to a file that doesn't exist yet. */
function resolveLinks(path: string): string {
  if (existsSync(path)) return realpathSync(path);
  const isLink = lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink();
  return isLink ? resolveLinks(resolve(dirname(path), readlinkSync(path))) : path;
}

/** Keeps the file's permissions, because other servers' entries often hold keys. */
export function writeClaudeConfig(computer: Computer, text: string): void {
  mkdirSync(claudeConfigDir(computer), { recursive: true });
  const file = resolveLinks(claudeConfigPath(computer));
  const mode = statSync(file, { throwIfNoEntry: false })?.mode;
  replaceFileSync(file, text, { mode, suffix: '.workmosaic-tmp' });
}

/** Removes the team's entry, for a computer that no longer reads any team. A file that doesn't parse is left alone. */
export function removeTeamEntry(computer: Computer): void {
  const result = removeClaudeConfigEntry(readClaudeConfig(computer), entryKeyFor('team'));
  if (result.ok && result.changed) writeClaudeConfig(computer, result.text);
}
