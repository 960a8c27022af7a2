import { readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { isRecord, orElse, recordOf, recordsOf } from '@workmosaic/shared';
import type { ExtensionDiskStatus } from '../bridge/channels/extensions.ts';
import { CHROMIUM_EXTENSION_IDS, FIREFOX_EXTENSION_ID } from './publishedExtensions.ts';

type ProbeEntry = ExtensionDiskStatus[string];

interface Computer {
  platform: string;
  homedir: string;
  env: Record<string, string | undefined>;
}

/**
 * Reads from the browsers' profile folders whether the extension is installed, also while a browser is closed.
 * Nothing but the extension's own entries is looked at. Never throws: what can't be read counts as missing.
 */
export function probeExtensionDisk(computer: Computer): ExtensionDiskStatus {
  const status: ExtensionDiskStatus = {};
  for (const [browser, roots] of Object.entries(chromiumRoots(computer))) {
    const profiles = roots.filter(isFolder).flatMap(chromiumProfileDirs);
    if (profiles.length > 0) status[browser] = mergeProfiles(profiles.map(probeChromiumProfile));
  }
  const root = firefoxRoot(computer);
  const profiles = isFolder(root) ? firefoxProfileDirs(root) : [];
  if (profiles.length > 0) status.Firefox = mergeProfiles(profiles.map(probeFirefoxProfile));
  return status;
}

function mergeProfiles(profiles: readonly ProbeEntry[]): ProbeEntry {
  const states = profiles.filter(({ installed }) => installed).map(({ enabled }) => enabled);
  const enabled = states.includes(true) ? true : states.includes(false) ? false : null;
  return { installed: states.length > 0, enabled };
}

// --- where the browsers keep their profiles -------------------------------------------------------------------

function chromiumRoots(computer: Computer): Record<string, string[]> {
  const support = join(computer.homedir, 'Library', 'Application Support');
  const { local, roaming, config } = dataFolders(computer);
  const all: Record<string, { darwin: string[]; win32: string[]; linux: string[] }> = {
    'Google Chrome': {
      darwin: ['Google/Chrome'],
      win32: [join(local, 'Google', 'Chrome', 'User Data')],
      linux: ['google-chrome'],
    },
    'Microsoft Edge': {
      darwin: ['Microsoft Edge'],
      win32: [join(local, 'Microsoft', 'Edge', 'User Data')],
      linux: ['microsoft-edge'],
    },
    'Brave Browser': {
      darwin: ['BraveSoftware/Brave-Browser'],
      win32: [join(local, 'BraveSoftware', 'Brave-Browser', 'User Data')],
      linux: ['BraveSoftware/Brave-Browser'],
    },
    Vivaldi: { darwin: ['Vivaldi'], win32: [join(local, 'Vivaldi', 'User Data')], linux: ['vivaldi'] },
    Arc: { darwin: ['Arc/User Data'], win32: [], linux: [] },
    Chromium: { darwin: ['Chromium'], win32: [join(local, 'Chromium', 'User Data')], linux: ['chromium'] },
    Opera: {
      darwin: ['com.operasoftware.Opera', 'com.operasoftware.OperaGX'],
      win32: ['Opera Stable', 'Opera GX Stable'].map((name) => join(roaming, 'Opera Software', name)),
      linux: ['opera'],
    },
    Comet: {
      darwin: ['Comet'],
      win32: [join(local, 'Comet', 'User Data'), join(local, 'Perplexity', 'Comet', 'User Data')],
      linux: [],
    },
    Dia: { darwin: ['Dia', 'Dia/User Data'], win32: [], linux: [] },
    Atlas: {
      darwin: ['Atlas', 'ChatGPT Atlas', 'com.openai.atlas/browser-data/host'],
      win32: [],
      linux: [],
    },
  };
  const rootsHere = ({ darwin, win32, linux }: (typeof all)[string]): string[] => {
    if (computer.platform === 'darwin') return darwin.map((path) => join(support, path));
    return computer.platform === 'win32' ? win32 : linux.map((path) => join(config, path));
  };
  return Object.fromEntries(Object.entries(all).map(([browser, roots]) => [browser, rootsHere(roots)]));
}

function firefoxRoot(computer: Computer): string {
  const { platform, homedir } = computer;
  if (platform === 'darwin') return join(homedir, 'Library', 'Application Support', 'Firefox');
  if (platform === 'win32') return join(dataFolders(computer).roaming, 'Mozilla', 'Firefox');
  return join(homedir, '.mozilla', 'firefox');
}

function dataFolders({ homedir, env }: Computer) {
  return {
    local: env.LOCALAPPDATA || join(homedir, 'AppData', 'Local'),
    roaming: env.APPDATA || join(homedir, 'AppData', 'Roaming'),
    config: env.XDG_CONFIG_HOME || join(homedir, '.config'),
  };
}

// --- Chromium -------------------------------------------------------------------------------------------------

function chromiumProfileDirs(root: string): string[] {
  // Opera's data folder is itself the profile.
  if (isFile(join(root, 'Preferences'))) return [root];
  const known = Object.keys(recordAt(readJson(join(root, 'Local State')), 'profile', 'info_cache'));
  const usual = entriesOf(root).filter((name) => /^(Default|Profile \d+)$/.test(name));
  return [...new Set([...known, ...usual])].map((name) => join(root, name)).filter(isFolder);
}

function probeChromiumProfile(profile: string): ProbeEntry {
  const settingsIn = (file: string) => recordAt(readJson(join(profile, file)), 'extensions', 'settings');
  const settings = { ...settingsIn('Preferences'), ...settingsIn('Secure Preferences') };
  const result: ProbeEntry = { installed: false, enabled: null };
  for (const id of CHROMIUM_EXTENSION_IDS) {
    const entry = settings[id];
    if (isRecord(entry)) {
      result.installed = true;
      result.enabled = result.enabled === true || chromiumEntryEnabled(entry);
    } else if (isFolder(join(profile, 'Extensions', id))) {
      result.installed = true;
    }
  }
  return result;
}

function chromiumEntryEnabled({ disable_reasons: reasons, state }: Record<string, unknown>): boolean {
  if (Array.isArray(reasons)) return reasons.length === 0;
  if (typeof reasons === 'number') return reasons === 0;
  return typeof state !== 'number' || state === 1;
}

// --- Firefox --------------------------------------------------------------------------------------------------

function firefoxProfileDirs(root: string): string[] {
  const listed = profileSections(readText(join(root, 'profiles.ini'))).map(({ path, isRelative }) =>
    isRelative ? join(root, path) : path,
  );
  const present = entriesOf(join(root, 'Profiles')).map((name) => join(root, 'Profiles', name));
  return [...new Set([...listed, ...present])].filter(isFolder);
}

function profileSections(text: string): { path: string; isRelative: boolean }[] {
  return text
    .split(/^\s*\[.*$/m)
    .map((section) => ({
      path: /^\s*Path=(.*?)\s*$/m.exec(section)?.[1] ?? '',
      isRelative: !/^\s*IsRelative=0\s*$/m.test(section),
    }))
    .filter(({ path }) => path !== '');
}

function probeFirefoxProfile(profile: string): ProbeEntry {
  const { addons } = recordOf(readJson(join(profile, 'extensions.json')));
  const addon = recordsOf(addons).find(({ id }) => id === FIREFOX_EXTENSION_ID);
  if (!addon) return { installed: false, enabled: null };
  return { installed: true, enabled: addon.active === true && addon.userDisabled !== true };
}

// --- reading --------------------------------------------------------------------------------------------------

const isFolder = (path: string) => orElse(() => statSync(path).isDirectory(), false);
const isFile = (path: string) => orElse(() => statSync(path).isFile(), false);
const entriesOf = (path: string) => orElse(() => readdirSync(path), []);
const readText = (path: string) => orElse(() => readFileSync(path, 'utf8'), '');
const readJson = (path: string): unknown => orElse(() => JSON.parse(readFileSync(path, 'utf8')), null);

/** The record that the keys lead to, one inside the other, or an empty record. */
function recordAt(value: unknown, ...keys: string[]): Record<string, unknown> {
  return recordOf(keys.reduce<unknown>((record, key) => recordOf(record)[key], value));
}
