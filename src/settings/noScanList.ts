import type { NoScanRow } from '@workmosaic/shared';
import { isAppListed, isSameApp } from '../sensing/index.ts';

const BROWSERS = [
  'chrome',
  'google chrome',
  'chromium',
  'chrome.exe',
  'chrome helper',
  'safari',
  'firefox',
  'microsoft edge',
  'msedge',
  'edge',
  'brave',
  'opera',
  'vivaldi',
  'arc',
  'zen',
  'comet',
];

const APPLICATIONS: readonly (readonly [app: string, label: string])[] = [
  // Programs that run under the desktop runtime's own name, this one in development among them.
  ['electron', 'Electron apps'],
  ['workmosaic', 'Workmosaic'],

  ['finder', 'Finder'],
  ['system preferences', 'System Preferences'],
  ['system settings', 'System Settings'],
  ['activity monitor', 'Activity Monitor'],
  ['keychain access', 'Keychain Access'],
  ['disk utility', 'Disk Utility'],
  ['terminal', 'Terminal'],
  ['console', 'Console'],
  ['automator', 'Automator'],
  ['migration assistant', 'Migration Assistant'],
  ['boot camp assistant', 'Boot Camp Assistant'],

  ['explorer', 'Windows Explorer'],
  ['control panel', 'Control Panel'],
  ['settings', 'Windows Settings'],
  ['taskmgr', 'Task Manager'],
  ['registry editor', 'Registry Editor'],
  ['command prompt', 'Command Prompt'],
  ['powershell', 'PowerShell'],
  ['event viewer', 'Event Viewer'],
  ['device manager', 'Device Manager'],
  ['disk management', 'Disk Management'],
  ['searchapp', 'Windows Search'],
  ['searchhost', 'Windows Search'],
  ['lockapp', 'Lock Screen'],
  ['logonui', 'Windows Sign-in'],

  ['nautilus', 'Nautilus (Files)'],
  ['gnome-control-center', 'GNOME Settings'],
  ['systemsettings', 'KDE System Settings'],
  ['gnome-system-monitor', 'System Monitor'],
  ['htop', 'htop'],
  ['bash', 'Bash Terminal'],
  ['gnome-terminal', 'GNOME Terminal'],
  ['konsole', 'Konsole'],
];

/** The built-in rows in display order. The pages show the browsers, which can't be removed, as one row. */
export const DEFAULT_NO_SCAN_LIST: readonly Readonly<NoScanRow>[] = [
  ...BROWSERS.map((app) => ({ app, label: 'Browsers', isDefault: true, nonRemovable: true })),
  ...APPLICATIONS.map(([app, label]) => ({ app, label, isDefault: true })),
];

/**
 * Changes of the built-in rows since the first release. Each wave runs once per install, so a row that it brought
 * and the person removed stays removed. New removable rows reach existing installs through a new wave only.
 */
export const NO_SCAN_DEFAULT_WAVES: readonly { adds: readonly string[]; removes: readonly string[] }[] = [
  // "task manager" is a display name that never matched the process name which Windows reports.
  { adds: ['taskmgr', 'searchhost', 'lockapp', 'logonui'], removes: ['task manager'] },
];

const keyOf = (row: Readonly<NoScanRow>) => row.app.toLowerCase();

/** Whether a stored value has the form of a row; files may hold anything. */
export function isNoScanRow(value: unknown): value is NoScanRow {
  return typeof value === 'object' && value !== null && typeof (value as NoScanRow).app === 'string';
}

/** The first row with this lower-case key. */
export function findNoScanRow(list: readonly NoScanRow[], key: string): NoScanRow | undefined {
  return list.find((row) => keyOf(row) === key);
}

export function copyOfDefaultRows(): NoScanRow[] {
  return DEFAULT_NO_SCAN_LIST.map((row) => ({ ...row }));
}

/** A row for an application that the person added. */
export function userNoScanRow(name: string): NoScanRow {
  return { app: name.toLowerCase(), label: name, isDefault: false, type: 'app' };
}

/** Rows that follow the person's account: neither built in nor naming a website. */
export function isUserNoScanRow(row: NoScanRow): boolean {
  return !row.isDefault && row.type !== 'website';
}

/** Brings missing browser rows back to the front and repairs changed ones, in place. */
export function restoreBrowserRows(list: NoScanRow[]): void {
  for (const row of DEFAULT_NO_SCAN_LIST.filter(({ nonRemovable }) => nonRemovable)) {
    const stored = findNoScanRow(list, row.app);
    if (stored) Object.assign(stored, { label: row.label, isDefault: true, nonRemovable: true });
    else list.unshift({ ...row });
  }
}

/** Puts missing built-in rows back at the front, in place; true when there were any. */
export function restoreDefaultRows(list: NoScanRow[]): boolean {
  const missing = DEFAULT_NO_SCAN_LIST.filter((row) => !findNoScanRow(list, row.app));
  for (const row of missing) list.unshift({ ...row });
  return missing.length > 0;
}

/** Runs the waves that this install has not seen, in place. */
export function applyDefaultWaves(list: NoScanRow[], wavesApplied: number): void {
  for (const { adds, removes } of NO_SCAN_DEFAULT_WAVES.slice(wavesApplied)) {
    for (const app of removes) {
      const index = list.findIndex((row) => row.isDefault && !row.nonRemovable && keyOf(row) === app);
      if (index >= 0) list.splice(index, 1);
    }
    for (const app of adds) {
      const row = DEFAULT_NO_SCAN_LIST.find((candidate) => candidate.app === app);
      if (row && !findNoScanRow(list, app)) list.push({ ...row });
    }
  }
}

/** Other editions of a browser carry its name and one of these; so do its helpers. */
const BROWSER_EDITION =
  /[ -](?:browser|beta|dev|developer edition|canary|nightly|technology preview|snapshot|for testing|helper)\b/gi;

/**
 * Whether blocking leaves an application alone. An application that the person blocks by its very name isn't excused by
 * a listed word in it ("Mirror's Edge"), only by a listed name, or as a browser.
 */
export function isInNoScanList(
  list: readonly NoScanRow[],
  appName: string,
  { isBlockedByName = false } = {},
): boolean {
  const rows = list.filter(({ type }) => type !== 'website');
  const plainName = appName.replace(BROWSER_EDITION, '');
  if (rows.some(({ app }) => isSameApp(app, appName) || isSameApp(app, plainName))) return true;
  if (isBlockedByName) return false;
  // Windows names a program by its file ("WindowsTerminal").
  const spelledOut = plainName.replace(/(?<=[a-z])(?=[A-Z])/g, ' ');
  return [appName, spelledOut].some((name) => isAppListed(rows.map(keyOf), name));
}

/**
 * Joins the device's rows with the account's synced names, in both directions: names without a row get one, and
 * the person's rows that the account lacks are added to its names. Rows whose name is only among the `knownNames`,
 * which the account had before, go: somebody removed them elsewhere.
 */
export function joinNoScanWithSync(
  list: readonly NoScanRow[],
  syncedNames: readonly string[],
  knownNames: readonly string[] = [],
): { list: NoScanRow[]; names: string[]; listChanged: boolean; syncChanged: boolean } {
  const namesIn = (texts: readonly string[]) => new Set(texts.map((name) => name.toLowerCase()));
  const [known, before] = [namesIn(syncedNames), namesIn(knownNames)];
  const isAmong = (row: NoScanRow, keys: ReadonlySet<string>) =>
    keys.has(keyOf(row)) || keys.has((row.label ?? '').toLowerCase());
  const rows = list.filter((row) => !isUserNoScanRow(row) || isAmong(row, known) || !isAmong(row, before));
  const removed = list.length - rows.length;
  for (const name of syncedNames) {
    if (!findNoScanRow(rows, name.toLowerCase())) rows.push(userNoScanRow(name));
  }
  const names = [...syncedNames];
  for (const row of rows.filter(isUserNoScanRow)) {
    const key = keyOf(row);
    const name = row.label || row.app;
    // A row can be known by its label alone; without this test every pull would add the label once more.
    if (key === '' || known.has(key) || known.has(name.toLowerCase())) continue;
    names.push(name);
    known.add(key).add(name.toLowerCase());
  }
  return {
    list: rows,
    names,
    listChanged: removed > 0 || rows.length > list.length,
    syncChanged: names.length > syncedNames.length,
  };
}
