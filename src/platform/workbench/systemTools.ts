import { mkdirSync, rmSync, symlinkSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { replaceFileSync } from '../../utils/atomicFile.ts';
import { getDesktopRoot } from '../../utils/paths.ts';
import type { OsName, Stop } from '../platform.ts';
import type { Desk } from './desk.ts';
import { Letterbox } from './letterbox.ts';
import type { DesktopApplication, ScriptedDesktop } from './scriptedDesktop.ts';

type Wish =
  { do: 'quit'; name: string } | { do: 'front'; name: string; url?: string } | { do: 'show'; url: string };

const toolsOf: Partial<Record<OsName, readonly string[]>> = {
  darwin: ['osascript', 'ps', 'open', 'defaults', 'pgrep', 'kill'],
  win32: ['tasklist', 'taskkill', 'powershell'],
};

/**
 * Puts stand-ins for the played system's tools ahead of the real ones, so that the program lists, opens and ends
 * the applications of the scripted desktop and never a real process. A real Windows finds programs in another way
 * and keeps its own tools.
 */
export function installSystemTools(folder: string, desktop: ScriptedDesktop, desk: Desk): Stop {
  if (process.platform === 'win32') return () => undefined;
  const wishes = new Letterbox<Wish>(join(folder, 'wishes'));
  wishes.open();
  const bin = join(folder, 'bin');
  mkdirSync(bin, { recursive: true });
  const standIn = join(getDesktopRoot(), 'src', 'platform', 'workbench', 'systemTool.sh');
  for (const name of toolsOf[desktop.os] ?? []) {
    rmSync(join(bin, name), { force: true });
    symlinkSync(standIn, join(bin, name));
  }

  const note = () =>
    replaceFileSync(join(folder, 'desktop'), [...desktop.applications.values()].map(toLine).join(''));
  note();
  const stopNoting = desktop.on('applications', note);
  wishes.onLetter((wish) => {
    if (wish.do === 'quit') desktop.quit(wish.name);
    if (wish.do === 'front') desktop.bringToFront({ name: wish.name });
    if ('url' in wish && wish.url) desk.handOut('address', wish.url);
  });

  const { PATH } = process.env;
  process.env.PATH = [bin, PATH].join(delimiter);
  return () => {
    process.env.PATH = PATH;
    stopNoting();
    wishes.close();
  };
}

/** One line for the stand-in, which knows the rest. */
function toLine({ pid, path, name }: DesktopApplication): string {
  const executable = path.endsWith('.app') ? `${path}/Contents/MacOS/${name}` : path;
  return `${[pid, executable, name, JSON.stringify(name)].join('\t')}\n`;
}
