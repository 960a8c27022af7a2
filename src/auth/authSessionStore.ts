import { mkdirSync, readdirSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { messageOf } from '@workmosaic/shared';
import type { AccountSession } from '../bridge/channels/auth.ts';
import { replaceFileSync } from '../utils/atomicFile.ts';
import { onceReleasedSync } from '../utils/heldFiles.ts';
import { readStoredFile, textIn } from '../utils/storedFile.ts';

export const SESSION_FILE = 'auth-session.json';
/** Sessions of earlier versions: kept by the backend's client library, and before that by the program itself. */
export const LEGACY_SDK_FILE_RE = /^sb-.*-auth-token\.json$/;
export const LEGACY_PLAIN_FILE = 'supabase_session.json';

let sessionPath: string | null = null;
/** Imported files that must stay until their session has been written in its new place. */
let importedFiles: string[] = [];

/**
 * Opens the store and answers the session kept there, brought over from an earlier version's files if need be. Fails
 * with `UnreadableFile` when a session is there that can't be read now: its person is still signed in.
 */
export async function initAuthSessionStore(userDataDir: string): Promise<AccountSession | null> {
  sessionPath = join(userDataDir, SESSION_FILE);
  importedFiles = [];
  try {
    mkdirSync(userDataDir, { recursive: true });
  } catch (error) {
    console.error('[AUTH] Cannot create the session folder:', messageOf(error));
  }
  return sessionIn(await readStoredFile(sessionPath)) ?? importLegacySession(userDataDir);
}

/** Null also while it can't be read. */
export async function readPersistedSession(): Promise<AccountSession | null> {
  return sessionPath ? sessionIn(await readStoredFile(sessionPath).catch(() => null)) : null;
}

/** False when there was nothing to write or the file could not be written. */
export function writePersistedSession(session: Partial<AccountSession> | null): boolean {
  const record = normalize(session);
  if (!sessionPath || !record) return false;
  try {
    replaceFileSync(sessionPath, JSON.stringify(record), { isOldSpent: true });
  } catch (error) {
    console.error('[AUTH] Cannot write the session file:', messageOf(error));
    return false;
  }
  importedFiles = importedFiles.filter((file) => !deleteFile(file));
  return true;
}

/**
 * Signing out also ends what an earlier version left behind: the next start would sign the person in with it. False
 * when a file is left that can't be removed now.
 */
export function clearPersistedSession(): boolean {
  if (!sessionPath) return true;
  return [sessionPath, ...legacyFiles(dirname(sessionPath))].map(deleteFile).every(Boolean);
}

async function importLegacySession(folder: string): Promise<AccountSession | null> {
  importedFiles = legacyFiles(folder);
  for (const file of importedFiles) {
    const session = sessionIn(await readStoredFile(file));
    if (!session) continue;
    writePersistedSession(session);
    console.log('[AUTH] Imported the session from', file);
    return session;
  }
  return null;
}

function legacyFiles(folder: string): string[] {
  let names: string[] = [];
  try {
    names = readdirSync(folder);
  } catch {
    // An unreadable folder has nothing to import.
  }
  return [
    ...names.filter((name) => LEGACY_SDK_FILE_RE.test(name)),
    ...names.filter((name) => name === LEGACY_PLAIN_FILE),
  ].map((name) => join(folder, name));
}

function deleteFile(path: string): boolean {
  try {
    onceReleasedSync(() => rmSync(path, { force: true }));
    return true;
  } catch (error) {
    console.error('[AUTH] Cannot delete', path, messageOf(error));
    return false;
  }
}

function sessionIn(stored: Uint8Array | null): AccountSession | null {
  try {
    return stored && normalize(JSON.parse(textIn(stored)));
  } catch {
    return null;
  }
}

/** Exactly the four stored fields, in their order. */
function normalize(session: Partial<AccountSession> | null): AccountSession | null {
  if (!session?.access_token) return null;
  const { access_token, refresh_token = null, expires_at = null, user = null } = session;
  return { access_token, refresh_token, expires_at, user };
}
