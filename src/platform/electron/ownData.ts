import { existsSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { app } from 'electron';

/**
 * Gives a program that is started from the project a data folder and a keychain entry of its own: neither it nor a
 * packaged one can read what the other has encrypted. One that recorded in the packaged one's folder before, where its
 * backend lies too, stays there.
 */
export function keepOwnData(): void {
  if (app.isPackaged) return;
  const name = `${app.name} Dev`;
  const own = join(app.getPath('appData'), name);
  if (!existsSync(own) && existsSync(join(app.getPath('userData'), 'backend'))) return;
  mkdirSync(own, { recursive: true });
  app.setName(name);
  for (const each of ['userData', 'sessionData']) app.setPath(each, own);
}
