import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { fillDisk } from '../utils/testing/fillDisk.ts';
import { isPrivate } from '../utils/testing/isPrivate.ts';
import {
  clearPersistedSession,
  initAuthSessionStore,
  readPersistedSession,
  writePersistedSession,
} from './authSessionStore.ts';

/** A user-data folder that an earlier version left behind. */
function folderWith(files: Record<string, unknown>): string {
  const folder = mkdtempSync(join(tmpdir(), 'wm-session-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  for (const [name, content] of Object.entries(files)) {
    writeFileSync(join(folder, name), typeof content === 'string' ? content : JSON.stringify(content));
  }
  return folder;
}

const session = (access_token: string) => ({
  access_token,
  refresh_token: null,
  expires_at: null,
  user: null,
});
const ofLibrary = (project: string) => `sb-${project}-auth-token.json`;

it.each([
  {
    case: 'its own file, and leaves older ones alone',
    files: {
      'auth-session.json': { access_token: 'own', token_type: 'bearer' },
      'supabase_session.json': {},
    },
    found: 'own',
    left: ['auth-session.json', 'supabase_session.json'],
  },
  {
    case: 'its own file also with a byte-order mark, which some editors put there',
    files: { 'auth-session.json': `\uFEFF${JSON.stringify(session('marked'))}` },
    found: 'marked',
    left: ['auth-session.json'],
  },
  {
    case: "the first of the client library's",
    files: { [ofLibrary('a')]: session('a'), [ofLibrary('b')]: session('b'), 'sb-other.json': {} },
    found: 'a',
    left: ['auth-session.json', 'sb-other.json'],
  },
  {
    case: 'the oldest form, past files without a token',
    files: {
      'auth-session.json': '{"acc',
      [ofLibrary('a')]: { user: {} },
      'supabase_session.json': session('old'),
    },
    found: 'old',
    left: ['auth-session.json'],
  },
])('finds the session in $case', async ({ files, found, left }) => {
  const folder = folderWith(files);
  expect(await initAuthSessionStore(folder)).toEqual(session(found));
  expect(readdirSync(folder)).toEqual(left);
});

it('keeps the four fields in one private line', async () => {
  const folder = folderWith({});
  const user = { id: 'ann', email: 'ann@example.com' };
  await initAuthSessionStore(folder);
  const full = { access_token: 'a', refresh_token: '', expires_at: 5, user, expires_in: 3600 };
  expect(writePersistedSession(full)).toBe(true);
  const path = join(folder, 'auth-session.json');
  expect(readFileSync(path, 'utf8')).toBe(
    '{"access_token":"a","refresh_token":"","expires_at":5,"user":{"id":"ann","email":"ann@example.com"}}',
  );
  expect(isPrivate(path)).toBe(true);
  expect(writePersistedSession({ ...full, access_token: '' })).toBe(false);
  expect((await readPersistedSession())?.access_token).toBe('a');
  clearPersistedSession();
  expect(await readPersistedSession()).toBeNull();
});

it('keeps an imported session where it was until it has been written', async () => {
  const folder = folderWith({ 'supabase_session.json': session('old') });
  // Nothing can be written in the place of a folder.
  mkdirSync(join(folder, 'auth-session.json.tmp', 'full'), { recursive: true });
  expect(await initAuthSessionStore(folder)).toEqual(session('old'));
  expect(readdirSync(folder)).toContain('supabase_session.json');

  rmSync(join(folder, 'auth-session.json.tmp'), { recursive: true });
  expect(writePersistedSession(session('new'))).toBe(true);
  expect(readdirSync(folder)).toEqual(['auth-session.json']);
});

it('leaves no older session behind to which a sign-out would lead back', async () => {
  const files = ['auth-session.json', ofLibrary('a'), 'supabase_session.json'];
  const folder = folderWith(Object.fromEntries(files.map((name) => [name, session(name)])));
  await initAuthSessionStore(folder);
  expect(clearPersistedSession()).toBe(true);
  expect(await initAuthSessionStore(folder)).toBeNull();
});

it('writes over the old session on a full disk, and keeps that one if the new one has no room', async () => {
  const folder = folderWith({ 'auth-session.json': session('a rather long token') });
  await initAuthSessionStore(folder);
  fillDisk();
  expect(writePersistedSession(session('short'))).toBe(true);
  expect(await readPersistedSession()).toEqual(session('short'));
  expect(writePersistedSession(session('long'.repeat(5000)))).toBe(false);
  expect(await readPersistedSession()).toEqual(session('short'));
  expect(readdirSync(folder)).toEqual(['auth-session.json']);
});
