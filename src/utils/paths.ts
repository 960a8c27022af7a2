import { existsSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';

/** The program's own folder: where its code, pages, icons and add-ons lie, run from sources or packaged. */
const desktopRoot = findRoot(import.meta.dirname);

export function getDesktopRoot(): string {
  return desktopRoot;
}

export type IconType = 'logo' | 'favicon';

/** The icon of windows and notices. */
export function getIconPath(type: IconType, os: string): string {
  if (type !== 'favicon') return join(desktopRoot, 'favicon', 'logo.png');
  return join(desktopRoot, 'favicon', os === 'darwin' ? 'favicon-16x16.png' : 'favicon-32x32.png');
}

/** macOS tints an icon whose name ends in "Template" to the menu bar's theme. */
export function getTrayIconPath(os: string): string {
  return join(desktopRoot, 'favicon', os === 'darwin' ? 'trayTemplate.png' : 'favicon-32x32.png');
}

/** The script that runs before a page and gives it `desktopAPI`. */
export function getBridgeScriptPath(): string {
  return join(desktopRoot, 'dist-main', 'bridge.cjs');
}

export function getIndexHtmlPath(): string {
  return join(desktopRoot, 'dist', 'index.html');
}

/** The release whose notes this build carries, which may be older than the build itself; empty without any. */
export function getNotesVersion(): string {
  try {
    const { patchNotesVersion } = JSON.parse(readFileSync(join(desktopRoot, 'package.json'), 'utf8'));
    return typeof patchNotesVersion === 'string' ? patchNotesVersion : '';
  } catch {
    return '';
  }
}

export function getModuleURL(relativePath: string, baseFolder: string = desktopRoot): string {
  return pathToFileURL(join(baseFolder, relativePath)).href;
}

function findRoot(start: string): string {
  for (let folder = start; ; folder = dirname(folder)) {
    if (existsSync(join(folder, 'package.json'))) return folder;
    if (dirname(folder) === folder) return start;
  }
}
