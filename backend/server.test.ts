import { mkdtempSync, rmSync } from 'node:fs';
import { request } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createClient } from '@supabase/supabase-js';
import { afterAll, beforeAll, expect, it } from 'vitest';
import WebSocket from 'ws';
import { z } from 'zod';
import { type EndpointModule, Refusal } from './backend.ts';
import { endpointModules } from './endpoints/index.ts';
import { type RunningBackend, startBackend } from './server.ts';

const notes: EndpointModule = ({ db, table, procedure, bucket, mail }) => {
  db.exec(`CREATE TABLE notes (
    id TEXT PRIMARY KEY, user_id TEXT NOT NULL, size INTEGER, tags TEXT, is_public INTEGER DEFAULT 0
  )`);
  table('notes', { owner: 'user_id', publicRows: 'is_public = 1', json: ['tags'], booleans: ['is_public'] });
  procedure('add_note', z.object({ p_size: z.number() }), (caller, { p_size }) => {
    db.prepare('INSERT INTO notes (id, user_id) VALUES (?, ?)').run(`of ${p_size}`, caller.id);
    mail({ to: caller.email, subject: `A note of ${p_size}`, text: '' });
    if (p_size > 5) throw new Refusal(400, { message: 'too_large' });
  });
  bucket('pictures', {
    isPublic: true,
    maxBytes: 8,
    types: ['image/png'],
    mayManage: (caller, path) => path.startsWith(`${caller.id}/`),
  });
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
  const session = await answer.json();
  return {
    id: session.user.id as string,
    token: session.access_token as string,
    client: clientWith(session.access_token),
  };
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

it('keeps nothing of a procedure that refuses', async () => {
  const { client } = await aPerson('refused@example.com');
  expect((await client.rpc('add_note', { p_size: 1 })).error).toBeNull();
  expect((await client.rpc('add_note', { p_size: 9 })).error?.message).toBe('too_large');
  expect((await client.from('notes').select('id').like('id', 'of *')).data).toEqual([{ id: 'of 1' }]);
  const mails = await (await fetch(`${backend.url}/mails`)).text();
  expect([mails.includes('A note of 1'), mails.includes('A note of 9')]).toEqual([true, false]);
});

it('keeps objects in a bucket for those who may manage them, and shows them to anybody', async () => {
  const [ann, ben] = [await aPerson('logo@example.com'), await aPerson('stranger@example.com')];
  const [hers, his] = [ann, ben].map(({ client }) => client.storage.from('pictures'));
  const path = `${ann.id}/logo.png`;
  const upload = async (to: typeof hers, text: string, options = {}) =>
    (await to.upload(path, Buffer.from(text), { contentType: 'image/png', ...options })).error?.status ?? 200;
  const shown = async () => (await fetch(hers.getPublicUrl(path).data.publicUrl)).text();

  expect([
    await upload(his, 'his'),
    await upload(hers, 'far too large'),
    await upload(hers, '<p>', { contentType: 'text/html' }),
    await upload(hers, 'first'),
    await upload(hers, 'second'),
    await upload(hers, 'third', { upsert: true }),
  ]).toEqual([403, 413, 415, 200, 409, 200]);
  expect([(await his.list(ann.id)).data, (await his.remove([path])).data]).toEqual([[], []]);
  expect([(await hers.list(ann.id)).data, await shown()]).toEqual([[{ name: 'logo.png' }], 'third']);
  await hers.remove([path]);
  expect(await shown()).toContain('not_found');
});

it('refuses what has the wrong form, wherever it is sent', async () => {
  const { id, token, client } = await aPerson('nonsense@example.com');
  const flow = { redirect_to: 'http://127.0.0.1:53682/', code_challenge: 'c', code_challenge_method: 'S256' };
  const account = { email: 'new@example.com', password: 'correct horse' };
  const requests: [method: string, path: string, body: object][] = [
    ['POST', '/auth/v1/token?grant_type=password', account],
    ['POST', '/auth/v1/token?grant_type=pkce', { auth_code: 'a', code_verifier: 'b' }],
    ['POST', '/auth/v1/token?grant_type=refresh_token', { refresh_token: 'a' }],
    ['POST', '/auth/v1/signup', account],
    ['POST', '/auth/v1/otp', { email: account.email }],
    ['POST', '/auth/v1/verify', { email: account.email, token: '1', type: 'signup' }],
    ['POST', '/auth/v1/authorize', { ...flow, email: 'provided@example.com', name: 'N' }],
    ['POST', '/sessions/revoke', { id: 'a' }],
    ['POST', '/rest/v1/rpc/merge_app_settings', { p_user_id: id, p_data: {} }],
    ['POST', '/functions/v1/infer-task-v2', { artifacts: [], current_tasks: [] }],
    ['POST', '/functions/v1/send-help-message', { topic: 'a', subject: 'b', message: 'c' }],
    ['POST', '/functions/v1/submit-bug-report', { device_id: 'a', tester_text: 'b', bundle_gz_b64: '' }],
    ['POST', '/rest/v1/notes', { id: 'twice', user_id: id }],
    ['PATCH', '/rest/v1/user_settings', { device_id: 'a', user_id: id }],
    ['POST', '/storage/v1/object/list/pictures', { prefix: '' }],
    ['DELETE', '/storage/v1/object/pictures', { prefixes: [] }],
  ];
  const nonsense = [null, 5, 'abc', [null], [{ span_id: 'a', title: 5, label: 5 }], { toString: 1 }];
  const headers = {
    'content-type': 'application/json',
    apikey: backend.anonKey,
    authorization: `Bearer ${token}`,
  };
  const failures: string[] = [];
  const send = async (method: string, path: string, body?: unknown) => {
    const init = { method, headers, body: JSON.stringify(body), redirect: 'manual' } as const;
    if ((await fetch(backend.url + path, init)).status >= 500) failures.push(`${path} ${init.body}`);
  };
  for (const [method, path, body] of requests) {
    const changed = Object.keys(body).flatMap((key) => nonsense.map((value) => ({ ...body, [key]: value })));
    for (const wrong of [undefined, {}, ...nonsense, ...changed]) await send(method, path, wrong);
  }
  for (const query of [
    'limit=abc',
    'offset=1.5',
    'size=is.constructor',
    'order=id.constructor',
    'select=,',
  ]) {
    await send('GET', `/rest/v1/notes?${query}`);
  }
  expect(failures).toEqual([]);
  const { error } = await client.rpc('merge_app_settings', { p_user_id: id, p_data: 'abc' });
  expect(error?.message).toMatch(/^p_data: /);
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
