import { mkdtempSync, rmSync } from 'node:fs';
import { request } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createClient } from '@supabase/supabase-js';
import { afterAll, beforeAll, expect, it } from 'vitest';
import WebSocket from 'ws';
import type { EndpointModule } from './backend.ts';
import { endpointModules } from './endpoints/index.ts';
import { type RunningBackend, startBackend } from './server.ts';

const notes: EndpointModule = ({ db, table }) => {
  db.exec(`CREATE TABLE notes (
    id TEXT PRIMARY KEY, user_id TEXT NOT NULL, size INTEGER, tags TEXT, is_public INTEGER DEFAULT 0
  )`);
  table('notes', { owner: 'user_id', publicRows: 'is_public = 1', json: ['tags'], booleans: ['is_public'] });
};

const folder = mkdtempSync(join(tmpdir(), 'wm-backend-'));
let backend: RunningBackend;

beforeAll(async () => {
  backend = await startBackend({ port: 0, dataFolder: folder, modules: [...endpointModules, notes] });
});
afterAll(async () => {
  await backend.stop();
  rmSync(folder, { recursive: true, force: true });
});

/** The hosted service's own client, with a person's token or without one. */
const clientWith = (token: string | null) =>
  createClient(backend.url, backend.anonKey, {
    accessToken: async () => token,
    // biome-ignore lint/suspicious/noExplicitAny: the package's socket and the library's type of one differ in name only
    realtime: { transport: WebSocket as any },
  });

/** Signs a new person up. */
async function aPerson(email: string) {
  const answer = await fetch(`${backend.url}/auth/v1/signup`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ email, password: 'correct horse' }),
  });
  const { user, session } = await answer.json();
  return { id: user.id as string, client: clientWith(session.access_token) };
}

it('serves tables to the data client, each person their own rows', async () => {
  const ann = await aPerson('ann@example.com');
  const ben = await aPerson('ben@example.com');
  const rows: Record<string, unknown>[] = [
    { id: 'a', user_id: ann.id, size: 3, tags: ['x, "y"'], is_public: false },
    { id: 'b', user_id: ann.id, size: null, tags: null, is_public: true },
    { id: 'c, d', user_id: ann.id, size: 1, tags: [], is_public: false },
  ];
  const inserted = await ann.client.from('notes').insert(rows).select('id, tags');
  expect(inserted.data).toEqual(rows.map(({ id, tags }) => ({ id, tags })));

  const read = () => ann.client.from('notes').select('id');
  const ids = async (query: PromiseLike<{ data: { id: string }[] | null }>) =>
    ((await query).data ?? []).map(({ id }) => id);
  expect(await ids(read().in('id', ['c, d', 'a']).order('size'))).toEqual(['c, d', 'a']);
  expect(await ids(read().is('size', null))).toEqual(['b']);
  expect(await ids(read().gte('size', 1).order('id', { ascending: false }).range(1, 5))).toEqual(['a']);
  expect((await read().eq('id', 'a').single()).data).toEqual({ id: 'a' });
  expect((await read().eq('id', 'none').single()).error?.code).toBe('PGRST116');

  // Only what is public, and nothing to change.
  expect(await ids(ben.client.from('notes').select('id'))).toEqual(['b']);
  expect((await ben.client.from('notes').update({ size: 9 }).eq('id', 'b').select()).data).toEqual([]);
  expect((await ben.client.from('notes').insert(rows[0])).error?.code).toBe('42501');
  await ben.client.from('notes').upsert({ id: 'a', size: 9 });
  expect((await ann.client.from('notes').select('size').eq('id', 'a').single()).data).toEqual({ size: 3 });
  const signedOut = clientWith(null).from('notes');
  expect(await ids(signedOut.select('id'))).toEqual(['b']);
  expect((await signedOut.delete().eq('id', 'b')).error).not.toBeNull();
});

it('merges settings into the row of their person alone', async () => {
  const ann = await aPerson('settings@example.com');
  const ben = await aPerson('other@example.com');
  const row = { p_user_id: ann.id, p_canonical: true };
  expect((await ann.client.rpc('get_or_create_app_settings', row)).data).toMatchObject({
    timezone: 'UTC',
    onboarding_completed: false,
  });
  await ann.client.rpc('merge_app_settings', { p_user_id: ann.id, p_data: { streak: 4 } });
  await ann.client.rpc('merge_app_settings', { p_user_id: ann.id, p_data: { static_block_list: ['a.b'] } });
  expect((await ann.client.rpc('get_or_create_app_settings', row)).data).toMatchObject({
    streak: 4,
    static_block_list: ['a.b'],
  });
  expect((await ben.client.rpc('get_or_create_app_settings', row)).error?.code).toBe('42501');
});

it('does not answer to a name that somebody else pointed at this machine', async () => {
  const status = await new Promise((resolve) => {
    request(`${backend.url}/mails`, { headers: { host: 'evil.example' } }, (answer) => {
      answer.resume();
      resolve(answer.statusCode);
    }).end();
  });
  expect(status).toBe(421);
});
