import { existsSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { app } from 'electron';

/**
 * Gives a program that is started from the project a data folder and a keychain entry of its own: neither it nor a
 * packaged one can read what the other has encrypted. One that recorded in the packaged one's folder before stays there:
 * its local backend lies there too, or with a hosted one, nobody can tell whose records those are.
 */
export function keepOwnData({ hasLocalBackend }: { hasLocalBackend: boolean }): void {
  if (app.isPackaged) return;
  const name = `${app.name} Dev`;
  const own = join(app.getPath('appData'), name);
  const trace = join(app.getPath('userData'), hasLocalBackend ? 'backend' : 'blocking.log');
  if (!existsSync(own) && existsSync(trace)) return;
  mkdirSync(own, { recursive: true });
  app.setName(name);
  for (const each of ['userData', 'sessionData']) app.setPath(each, own);
}
