import { existsSync, mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { app } from 'electron';

/**
 * Gives a program that is started from the project a data folder and a keychain entry of its own: neither it nor a
 * packaged one can read what the other has encrypted. One that recorded in the packaged one's folder before stays there.
 */
export function keepOwnData({ hasLocalBackend }: { hasLocalBackend: boolean }): void {
  if (app.isPackaged) return;
  const name = `${app.name} Dev`;
  const own = join(app.getPath('appData'), name);
  if (!existsSync(own) && holdsRecordsFromProject(app.getPath('userData'), hasLocalBackend)) return;
  mkdirSync(own, { recursive: true });
  app.setName(name);
  for (const each of ['userData', 'sessionData']) app.setPath(each, own);
}

/** With a hosted backend the log tells: only a packaged program is started at login, and notes that there. */
function holdsRecordsFromProject(folder: string, hasLocalBackend: boolean): boolean {
  if (hasLocalBackend) return existsSync(join(folder, 'backend'));
  const log = join(folder, 'blocking.log');
  return existsSync(log) && !readFileSync(log, 'utf8').includes('[AGENT] status=');
}
