import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { replaceFileSync } from '../../utils/atomicFile.ts';

/** Otherwise the browser offers to save passwords and addresses, in bubbles over the program's window. */
const WITHOUT_SAVE_OFFERS = {
  credentials_enable_service: false,
  credentials_enable_autosignin: false,
  autofill: { profile_enabled: false, credit_card_enabled: false },
};

export function profileFolder(dataFolder: string): string {
  return join(dataFolder, 'browser');
}

/** Call it before the browser starts, which reads its preferences only then. */
export function switchOffSaveOffers(dataFolder: string): void {
  const folder = join(profileFolder(dataFolder), 'Default');
  const path = join(folder, 'Preferences');
  const preferences = readPreferences(path);
  if (preferences.credentials_enable_service === false) return;
  mkdirSync(folder, { recursive: true });
  const profile = { ...preferences.profile, password_manager_leak_detection: false };
  replaceFileSync(path, JSON.stringify({ ...preferences, ...WITHOUT_SAVE_OFFERS, profile }));
}

function readPreferences(path: string): { credentials_enable_service?: boolean; profile?: object } {
  try {
    return JSON.parse(readFileSync(path, 'utf8')) ?? {};
  } catch {
    return {};
  }
}

/**
 * Removes the files by which a browser marks its profile as in use. One that was killed leaves them behind, and no other
 * browser starts with the profile until they are gone.
 */
export function removeProfileLock(dataFolder: string): void {
  for (const name of ['SingletonLock', 'SingletonSocket', 'SingletonCookie']) {
    rmSync(join(profileFolder(dataFolder), name), { force: true });
  }
}
