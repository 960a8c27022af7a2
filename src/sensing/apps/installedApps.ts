import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { APP_DISPLAY_NAMES, equalsIgnoreCase, NAMES_OF_ONE_APPLICATION } from '@workmosaic/shared';
import type { AppCandidate } from '../../bridge/channels/settings.ts';
import type { Environment, OsName } from '../../platform/platform.ts';
import { isSameApp, shownAppName } from './appNames.ts';
import type { LearnedAppNames } from './learnedAppNames.ts';
import { readStartMenu, startsApplication } from './startMenu.ts';

export const INSTALLED_APPS_CACHE_TTL = 300_000;

const COMMONLY_BLOCKED_APPS: ReadonlySet<string> = new Set(
  `discord slack twitter steam netflix spotify tiktok reddit instagram youtube telegram whatsapp facebook messenger
  snapchat twitch signal messages news stocks chess tv`.split(/\s+/),
);

/** Parts of names that no person would pick: they belong to other applications. */
const EXCLUDED_APP_NAMES = [
  'uninstall',
  'helper',
  'agent',
  'daemon',
  'updater',
  'crashreporter',
  'readme',
  'release notes',
  'website',
];

export interface InstalledAppsNeeds {
  os: OsName;
  home: string;
  env?: Environment;
  now?: () => number;
  /** The folders that macOS keeps applications in. */
  systemApplications: readonly string[];
  appNames?: Pick<LearnedAppNames, 'followShortcuts'>;
}

export interface InstalledApps {
  getInstalledApplications(): Promise<AppCandidate[]>;
  /** What people call the application that the system reports by this name. */
  commonNameOf(appName: string): Promise<string>;
}

/** The applications on this computer, by name, for the lists that a person picks them for. Never fails. */
export function createInstalledApps(needs: InstalledAppsNeeds): InstalledApps {
  const { now = Date.now } = needs;
  let cached: { apps: AppCandidate[]; madeAt: number } | null = null;
  const getInstalledApplications = async () => {
    if (cached && Math.abs(now() - cached.madeAt) < INSTALLED_APPS_CACHE_TTL) return cached.apps;
    const found = [...new Set(await findNames(needs))].filter(isPickable).map(shownAppName);
    const apps = onePerApplication(found)
      .sort((a, b) => a.localeCompare(b))
      .map((name) => ({ name, isSuggested: COMMONLY_BLOCKED_APPS.has(name.toLowerCase()) }));
    cached = { apps, madeAt: now() };
    return apps;
  };
  return {
    getInstalledApplications,
    // Windows' own applications and those of its store have no entry in the Start menu's folders.
    commonNameOf: async (appName) =>
      commonAppName(appName, [...(await getInstalledApplications()), ...WELL_KNOWN_APPS]),
  };
}

const WELL_KNOWN_APPS = [
  ...APP_DISPLAY_NAMES.values(),
  ...NAMES_OF_ONE_APPLICATION.map(([name]) => name),
].map((name) => ({ name }));

export function commonAppName(appName: string, installed: readonly Pick<AppCandidate, 'name'>[]): string {
  const installedName = installed.find(({ name }) => isSameApp(name, appName))?.name ?? appName;
  const isWritten = appName !== appName.toLowerCase() && equalsIgnoreCase(installedName, appName);
  return shownAppName(isWritten ? appName : installedName);
}

function isPickable(name: string): boolean {
  const lower = name.toLowerCase();
  return lower !== 'workmosaic' && !EXCLUDED_APP_NAMES.some((part) => lower.includes(part));
}

/** The first name of each application, with which a list of them means it whole. */
export function onePerApplication(names: readonly string[]): string[] {
  const kept: string[] = [];
  for (const name of names) if (!kept.some((other) => isSameApp(other, name))) kept.push(name);
  return kept;
}

async function findNames(needs: InstalledAppsNeeds): Promise<string[]> {
  const { os, home, env = {}, systemApplications, appNames } = needs;
  if (os === 'darwin') {
    const folders = [...systemApplications, join(home, 'Applications')];
    return (await Promise.all(folders.map((folder) => bundlesIn(folder)))).flat();
  }
  if (os !== 'win32') return [];
  const shortcuts = readStartMenu(env).filter(startsApplication);
  appNames?.followShortcuts(shortcuts);
  return shortcuts.map(({ name }) => name);
}

/** The applications in a folder, and those one folder deeper, as in Utilities. */
async function bundlesIn(folder: string, isTop = true): Promise<string[]> {
  const names: string[] = [];
  for (const entry of await listFolder(folder)) {
    if (entry.name.startsWith('.')) continue;
    if (entry.name.endsWith('.app')) names.push(entry.name.slice(0, -'.app'.length));
    else if (isTop && entry.isDirectory()) names.push(...(await bundlesIn(join(folder, entry.name), false)));
  }
  return names;
}

/** A folder that can't be read holds nothing. */
async function listFolder(folder: string) {
  return readdir(folder, { withFileTypes: true }).catch(() => []);
}
