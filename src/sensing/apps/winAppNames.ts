import { existsSync, readFileSync } from 'node:fs';
import type { Environment, SystemTools } from '../../platform/platform.ts';

/** Processes that own the windows of other applications, as packaged ones have it. */
const WINDOW_HOST_PROCESSES: ReadonlySet<string> = new Set(['applicationframehost']);
const GENERIC_TITLES: ReadonlySet<string> = new Set(['', 'window', 'untitled', 'new document', 'document1']);
/** Applications name themselves last in their title. */
const TITLE_SEPARATORS = [' - ', ' | ', ' — '];
/** A title without separator names the application only when it is shorter; else it names a document. */
const MAX_BARE_TITLE_LENGTH = 50;

export interface WindowRecord {
  /** The executable's full path. */
  path?: string | null;
  processName?: string | null;
  title?: string | null;
}

/**
 * The one name by which a Windows application is known everywhere: in identities, lists, rules and counts. The window
 * of a packaged application belongs to a host process, whose name would merge all of them, so its title counts.
 */
export function deriveWindowsAppName(window: WindowRecord | null | undefined): string {
  const { path, processName, title } = window ?? {};
  const fileName = typeof path === 'string' ? path.split(/[\\/]/).at(-1) : '';
  for (const name of [withoutExe(fileName), withoutExe(processName)]) {
    if (name !== '' && !isWindowHostProcess(name)) return name;
  }
  return nameFromTitle(title) ?? 'Unknown';
}

export function isWindowHostProcess(name: unknown): boolean {
  return WINDOW_HOST_PROCESSES.has(withoutExe(name).toLowerCase());
}

function withoutExe(name: unknown): string {
  return typeof name === 'string' ? name.trim().replace(/\.exe$/i, '') : '';
}

function nameFromTitle(title: unknown): string | null {
  const trimmed = typeof title === 'string' ? title.trim() : '';
  if (GENERIC_TITLES.has(trimmed.toLowerCase())) return null;
  for (const separator of TITLE_SEPARATORS) {
    const pieces = trimmed.split(separator);
    const last = pieces.at(-1)!.trim();
    if (pieces.length > 1 && last !== '') return last;
  }
  return trimmed.length < MAX_BARE_TITLE_LENGTH ? trimmed : null;
}

export interface WinAppOpener {
  /** Opens a file as the desktop would; an empty text is success. */
  openPath: (path: string) => Promise<string>;
  launchAppId: (appId: string) => Promise<boolean>;
  appIdOf?: (path: string) => string | null;
  exists?: (path: string) => boolean;
}

/** Starts an application, or brings it forward, by the executable path that was recorded for it. */
export async function openWinApp(path: unknown, opener: WinAppOpener): Promise<boolean> {
  if (typeof path !== 'string' || path === '') return false;
  const { openPath, launchAppId, appIdOf = packagedAppIdOf, exists = existsSync } = opener;
  if (PACKAGE_FOLDER.test(path)) {
    // Started by its path, a packaged application answers with an error dialog.
    const appId = appIdOf(path);
    return appId !== null && launchAppId(appId);
  }
  return exists(path) && (await openPath(path)) === '';
}

const PACKAGE_FOLDER = /[\\/]WindowsApps[\\/]([^\\/]+)[\\/]/i;

/** What an id may be made of before it reaches the shell: the limits of package manifests. */
const PACKAGE_NAME = /^[A-Za-z0-9.-]{3,50}$/;
const PUBLISHER_ID = /^[a-z0-9]{13}$/;
const APPLICATION_ID = /^[A-Za-z][A-Za-z0-9]*(?:\.[A-Za-z][A-Za-z0-9]*)*$/;

/** The id by which the shell starts a packaged executable, or null. */
export function packagedAppIdOf(
  path: unknown,
  readManifest: (path: string) => string = (file) => readFileSync(file, 'utf8'),
): string | null {
  const folder = typeof path === 'string' ? PACKAGE_FOLDER.exec(path) : null;
  if (!folder) return null;
  const fields = folder[1].split('_');
  const [packageName, , , , publisherId] = fields;
  if (fields.length !== 5 || !PACKAGE_NAME.test(packageName) || !PUBLISHER_ID.test(publisherId)) return null;

  const root = folder.input.slice(0, folder.index + folder[0].length);
  const applicationId = applicationIdOf(folder.input.slice(root.length), () =>
    readManifest(`${root}AppxManifest.xml`),
  );
  return applicationId && `${packageName}_${publisherId}!${applicationId}`;
}

/** A package may hold several applications; the one whose executable it is decides. */
function applicationIdOf(executable: string, readManifest: () => string): string | null {
  let manifest: string;
  try {
    manifest = readManifest();
  } catch {
    return null;
  }
  for (const [tag] of manifest.matchAll(/<Application(?=[\s/>])[^>]*>/g)) {
    const id = attributeOf(tag, 'Id');
    const tagExecutable = attributeOf(tag, 'Executable');
    if (id === null || tagExecutable === null) continue;
    if (comparablePath(tagExecutable) === comparablePath(executable))
      return APPLICATION_ID.test(id) ? id : null;
  }
  return null;
}

function attributeOf(tag: string, name: 'Id' | 'Executable'): string | null {
  const value = new RegExp(String.raw`\s${name}=(?:"([^"]*)"|'([^']*)')`).exec(tag);
  return value && (value[1] ?? value[2]);
}

function comparablePath(path: string): string {
  return path.replaceAll('/', '\\').toLowerCase();
}

/** The explorer exits with 1 also when it activated the application, so only its start counts. */
export function launchByAppId(appId: string, tools: SystemTools, env: Environment): Promise<boolean> {
  const explorer = `${env.SystemRoot || 'C:\\Windows'}\\explorer.exe`;
  return tools.launch(explorer, [`shell:AppsFolder\\${appId}`]).then(
    () => true,
    () => false,
  );
}
