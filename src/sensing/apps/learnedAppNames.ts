import { basename, join, win32 } from 'node:path';
import { isRecord, messageOf, parseJson } from '@workmosaic/shared';
import type { Environment, OsName } from '../../platform/platform.ts';
import { KeptFile } from '../../utils/storedFile.ts';
import { isWellKnownApp, learnAppName } from './appNames.ts';
import { bundleRootOf, bundleText } from './icns.ts';
import { readStartMenu, type Shortcut } from './startMenu.ts';
import { isWindowHostProcess } from './winAppNames.ts';

interface SeenApp {
  /** The name that the system reports. */
  appName: string;
  path?: string | null;
  /** What a program's file says of it, on Windows. */
  description?: string;
}

interface StoredApp {
  path: string;
  names: string[];
}

export interface LearnedAppNamesNeeds {
  os: OsName;
  userDataDir: string;
  env: Environment;
}

/**
 * What this computer's applications are called beside the name that the system reports. It is learned with the first
 * window of each, before anybody judges it, and kept, so that an exclusion also holds right after a start.
 */
export class LearnedAppNames {
  readonly #needs: LearnedAppNamesNeeds;
  readonly #sights = new Set<string>();
  readonly #file: KeptFile;
  readonly #apps = new Map<string, StoredApp>();

  constructor(needs: LearnedAppNamesNeeds) {
    this.#needs = needs;
    this.#file = new KeptFile(join(needs.userDataDir, 'app-names.json'), (text) => this.#takeIn(text));
    this.#file.tryToRead();
  }

  #takeIn(text: string): void {
    for (const [appName, { path, names }] of storedIn(text)) {
      const known = this.#apps.get(appName);
      this.#apps.set(appName, {
        path: known?.path ?? path,
        names: [...new Set([...names, ...(known?.names ?? [])])],
      });
      for (const name of names) learnAppName(appName, name);
    }
  }

  see(...apps: readonly SeenApp[]): void {
    const unknown = apps.filter((app) => app.appName && isOwnPath(app.path) && !this.#knows(app));
    if (unknown.length > 0) this.#learn(unknown, this.#shortcuts());
  }

  /** Shortcuts may have come since an application was seen. */
  followShortcuts(shortcuts: readonly Shortcut[]): void {
    this.#learn(
      [...this.#apps].map(([appName, { path }]) => ({ appName, path })),
      shortcuts,
    );
  }

  /** Windows are seen twice a second, and nothing is looked up twice. */
  #knows({ appName, path, description = '' }: SeenApp): boolean {
    const sight = [appName, path, description].join('\n');
    if (this.#sights.has(sight)) return true;
    this.#sights.add(sight);
    const known = this.#apps.get(appName);
    return known?.path === path && (description === '' || known?.names.includes(description) === true);
  }

  #shortcuts(): Shortcut[] {
    return this.#needs.os === 'win32' ? readStartMenu(this.#needs.env) : [];
  }

  #learn(apps: readonly SeenApp[], shortcuts: readonly Shortcut[]): void {
    let isNew = false;
    for (const { appName, path, description } of apps) {
      if (!path) continue;
      const found =
        this.#needs.os === 'win32' ? windowsNamesOf(path, description, shortcuts) : bundleNamesOf(path);
      const known = this.#apps.get(appName);
      // What an application was once called stays, since a list may name it so.
      const names = [...new Set([...(known?.names ?? []), ...found])];
      if (known?.path === path && names.length === known.names.length) continue;
      this.#apps.set(appName, { path, names });
      for (const name of names) learnAppName(appName, name);
      isNew = true;
    }
    if (isNew) this.#save();
  }

  #save(): void {
    try {
      this.#file.write(() => JSON.stringify(Object.fromEntries(this.#apps)));
    } catch (error) {
      console.error('[APP-NAMES] Failed to persist:', messageOf(error));
    }
  }
}

/** One process on Windows holds the windows of many applications, and tells nothing of them. */
const isOwnPath = (path: string | null | undefined) => !!path && !isWindowHostProcess(win32.basename(path));

function storedIn(text: string): [appName: string, app: StoredApp][] {
  const stored = parseJson(text);
  return Object.entries(isRecord(stored) ? stored : {}).filter(isStoredApp);
}

function isStoredApp(entry: [string, unknown]): entry is [string, StoredApp] {
  const [, app] = entry;
  return (
    isRecord(app) &&
    typeof app.path === 'string' &&
    Array.isArray(app.names) &&
    app.names.every((name) => typeof name === 'string')
  );
}

/** Folders that hold the programs of any application, or a part of one. */
const GENERAL_FOLDER =
  /^(?:[a-z]:|program files(?: \(x86\))?|users|windows|app(?:lication)?(?:-[\d.]+)?|bin(?:aries)?|client|content|current|game|live|program|release|resources|root|system(?:32)?|syswow64|(?:win|x)?(?:32|64|86)|v?[\d.]+|_.*_)$/i;

/** "League of Legends" starts `LeagueClientUx.exe`: its shortcut, its file and its folder tell more than its name. */
function windowsNamesOf(path: string, description = '', shortcuts: readonly Shortcut[]): string[] {
  const program = comparablePath(path);
  const { name: file, dir } = win32.parse(program);
  const names = shortcuts.filter((shortcut) => isOwn(shortcut, program)).map(({ name }) => name);
  const folder = dir.split('\\').findLast((name) => !GENERAL_FOLDER.test(name)) ?? '';
  // "Minecraft Server.exe" in the folder "Minecraft" is a program beside the one that the folder is named after.
  const isBeside = [file, description.toLowerCase()].some((name) => name.includes(folder));
  // "C:\Code\wizard.exe" isn't Visual Studio Code, nor any other application that lies elsewhere.
  const isTaken =
    isWellKnownApp(folder) ||
    shortcuts.some(
      (shortcut) => shortcut.name.toLowerCase() === folder && startsElsewhere(shortcut, program),
    );
  if (names.length === 0 && !isBeside && !isTaken) names.push(folder);
  return description === '' ? names : [...names, description];
}

function startsElsewhere({ program, arguments: programArguments }: Shortcut, running: string): boolean {
  return (
    program !== null &&
    programArguments === '' &&
    !running.startsWith(`${win32.dirname(comparablePath(program))}\\`)
  );
}

const comparablePath = (path: string) => path.replaceAll('/', '\\').toLowerCase();

/**
 * Whether a shortcut names this program. With arguments it is one use of a program that has others, unless these name
 * the program that an updater starts.
 */
function isOwn({ program, arguments: programArguments }: Shortcut, running: string): boolean {
  if (program === null) return false;
  const target = comparablePath(program);
  const started = /--processstart[ =]"?([^"]+\.exe)/i.exec(programArguments)?.[1].toLowerCase();
  if (programArguments !== '' && !started) return false;
  // The program itself may lie below, in the folder of its version.
  return (
    win32.basename(running) === (started ?? win32.basename(target)) &&
    running.startsWith(`${win32.dirname(target)}\\`)
  );
}

/** The file's name and those that the bundle gives itself. The system reports one of them, perhaps translated. */
function bundleNamesOf(path: string): string[] {
  const outer = bundleRootOf(path);
  if (outer === null) return [];
  const own = /^.*\.app(?=\/|$)/s.exec(path)![0];
  const names = [own, outer]
    // Applications that another one brings along, such as Xcode's, stand for themselves.
    .filter((bundle) => bundle === own || !own.slice(outer.length).includes('/Applications/'))
    .map((bundle) => basename(bundle, '.app'));
  for (const key of ['CFBundleDisplayName', 'CFBundleName']) names.push(bundleText(own, key) ?? '');
  return [...new Set(names)].filter((name) => name !== '');
}
