import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { replaceFileSync } from '../../utils/atomicFile.ts';

/** The browser offers to keep what is typed into forms, in bubbles over the program's window. */
const NO_OFFERS = {
  credentials_enable_service: false,
  credentials_enable_autosignin: false,
  autofill: { profile_enabled: false, credit_card_enabled: false },
};

export function profileFolder(dataFolder: string): string {
  return join(dataFolder, 'browser');
}

/** Before the browser starts: it reads its preferences only then. */
export function keepOffersOut(dataFolder: string): void {
  const folder = join(profileFolder(dataFolder), 'Default');
  const path = join(folder, 'Preferences');
  const preferences = readPreferences(path);
  if (preferences.credentials_enable_service === false) return;
  mkdirSync(folder, { recursive: true });
  const profile = { ...preferences.profile, password_manager_leak_detection: false };
  replaceFileSync(path, JSON.stringify({ ...preferences, ...NO_OFFERS, profile }));
}

function readPreferences(path: string): { credentials_enable_service?: boolean; profile?: object } {
  try {
    return JSON.parse(readFileSync(path, 'utf8')) ?? {};
  } catch {
    return {};
  }
}

/** The browser's own mark for a profile in use, which a computer that went down leaves behind. */
export function freeProfile(dataFolder: string): void {
  for (const name of ['SingletonLock', 'SingletonSocket', 'SingletonCookie']) {
    rmSync(join(profileFolder(dataFolder), name), { force: true });
  }
}
