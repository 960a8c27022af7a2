import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { OsName } from '../platform.ts';
import { drawIcon } from './drawnIcon.ts';
import { roamingOf } from './playedHome.ts';
import { reportedApplication } from './reportedNames.ts';
import { shellLink } from './shellLink.ts';

const ICON_PX = 64;
const VERSION = '1.0';

/**
 * Puts the applications of the played desktop into the played person's home, in the form in which the system keeps
 * them. The program finds there what it looks for on a real computer: names, icons, versions.
 */
export function createInstaller(os: OsName, home: string): (name: string) => string {
  return (application) => {
    // A person may call it anything; it still belongs into its folder.
    const name = application.replace(/[\\/]/g, '-');
    const path = os === 'win32' ? programOf(home, name) : bundleOf(home, name);
    if (!existsSync(path)) (os === 'win32' ? installOnWindows : installOnMac)(home, name, path);
    return path;
  };
}

const programOf = (home: string, name: string) =>
  join(programsIn(home), reportedApplication('win32', name).place ?? name, `${name}.exe`);

const bundleOf = (home: string, name: string) =>
  join(home, 'Applications', `${reportedApplication('darwin', name).place ?? name}.app`);

function installOnMac(_home: string, name: string, bundle: string): void {
  write(
    join(bundle, 'Contents', 'Info.plist'),
    `<?xml version="1.0" encoding="UTF-8"?>
<plist version="1.0"><dict>
  <key>CFBundleIconFile</key><string>AppIcon</string>
  <key>CFBundleName</key><string>${name}</string>
  <key>CFBundleShortVersionString</key><string>${VERSION}</string>
</dict></plist>
`,
  );
  write(join(bundle, 'Contents', 'Resources', 'AppIcon.icns'), toIcns(drawIcon(name, ICON_PX)));
}

function installOnWindows(home: string, name: string, program: string): void {
  write(program, '');
  const { shortcut = { name } } = reportedApplication('win32', name);
  if (shortcut === null) return;
  const target = shortcut.program ? join(programsIn(home), shortcut.program) : program;
  write(join(startMenuOf(home), `${shortcut.name}.lnk`), shellLink(target, shortcut.arguments));
}

/** Where programs install themselves for one person. */
const programsIn = (home: string) => join(home, 'AppData', 'Local');

const startMenuOf = (home: string) => join(roamingOf(home), 'Microsoft', 'Windows', 'Start Menu', 'Programs');

/** An icon file with one picture. */
function toIcns(png: Buffer): Buffer {
  const headers = Buffer.alloc(16);
  headers.write('icns', 0, 'latin1');
  headers.writeUInt32BE(png.length + 16, 4);
  headers.write('icp6', 8, 'latin1');
  headers.writeUInt32BE(png.length + 8, 12);
  return Buffer.concat([headers, png]);
}

function write(path: string, content: string | Buffer): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, content);
}
