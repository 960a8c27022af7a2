import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createClient, type SupabaseClient } from '@supabase/supabase-js';
import { ONE_MINUTE_MS } from '@workmosaic/shared';
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import WebSocket from 'ws';
import { type RunningBackend, startBackend } from '../../backend/server.ts';
import * as appErrors from '../utils/appErrorsLogger.ts';
import { type BlockImportDeps, IMPORT_FLAG, runBlockImport } from './blockImport.ts';
import { BlockStore } from './blockStore.ts';

const NOW = Date.parse('2026-03-10T12:00:00.000Z');

const backendFolder = mkdtempSync(join(tmpdir(), 'import-'));
let backend: RunningBackend;
let people = 0;

let folder: string;
let store: BlockStore;
let client: SupabaseClient;
let userId: string;

beforeAll(async () => {
  backend = await startBackend({ port: 0, dataFolder: backendFolder });
});

afterAll(async () => {
  await backend.stop();
  rmSync(backendFolder, { recursive: true, force: true });
});

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'import-'));
  store = new BlockStore({ userDataDir: folder });
  const response = await fetch(`${backend.url}/auth/v1/signup`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ email: `person-${people++}@example.com`, password: 'correct horse' }),
  });
  const session = await response.json();
  userId = session.user.id;
  client = createClient(backend.url, backend.anonKey, {
    accessToken: async () => session.access_token,
    realtime: { transport: WebSocket as never },
  });
  vi.spyOn(appErrors, 'logAppError').mockImplementation(() => {});
});

afterEach(() => {
  store.close();
  rmSync(folder, { recursive: true, force: true });
});

const aBackendRow = (index: number, more: object = {}) => ({
  id: `${userId}-${index}`,
  user_id: userId,
  // Always two at one instant, which a page may end between.
  occurred_at: new Date(NOW - Math.floor(index / 2) * ONE_MINUTE_MS).toISOString(),
  source: 'text',
  ...more,
});

async function put(count: number, change = (row: object, _index: number): object => row): Promise<void> {
  const rows = Array.from({ length: count }, (_, index) => change(aBackendRow(index), index));
  const { error } = await client.from('block_events').insert(rows);
  expect(error).toBeNull();
}

const importBlocks = (deps: Partial<BlockImportDeps> = {}) =>
  runBlockImport({
    blockStore: store,
    authManager: { ensureValidToken: async () => true, getSession: () => ({ user: { id: userId } }) },
    settingsManager: { getSettings: () => ({ timezone: 'Europe/Berlin' }) },
    getClient: () => client,
    now: () => NOW,
    ...deps,
  });

/** Runs something before the nth page is read. */
function beforePage(nth: number, run: () => void): () => Pick<SupabaseClient, 'from'> {
  let page = 0;
  return () =>
    ({
      from: (table: string) => {
        page += 1;
        if (page === nth) run();
        return client.from(table);
      },
    }) as Pick<SupabaseClient, 'from'>;
}

it('copies the last ninety days once, whatever single rows look like', async () => {
  await put(2500, (row, index) => {
    if (index === 3) return { ...row, occurred_at: 'some day' };
    if (index === 1200) return { ...row, source: null };
    if (index === 2499) return { ...row, occurred_at: '2025-12-10T11:00:00.000Z' };
    if (index === 0)
      return { ...row, occurred_at: '2026-03-09T23:30:00+00:00', confidence: 0.5, url: 'https://a.example' };
    return row;
  });
  expect(await importBlocks()).toEqual({ imported: 2497, skippedRows: 2 });
  const [latest] = store.selectByLocalDate('2026-03-10').data.filter(({ url }) => url !== null);
  expect(latest).toMatchObject({ occurred_at: '2026-03-09T23:30:00+00:00', confidence: 0.5, app_name: null });
  expect(store.getMeta(IMPORT_FLAG)).toBe(new Date(NOW).toISOString());
  expect(await importBlocks()).toEqual({ imported: 0, skipped: 'already_done' });
});

it('goes on at the next start after a failure', async () => {
  await put(2100);
  const getClient = beforePage(3, () => {
    throw new Error('offline');
  });
  expect(await importBlocks({ getClient })).toEqual({ imported: 2000, skippedRows: 0, error: 'offline' });
  expect(store.getMeta(IMPORT_FLAG)).toBeNull();
  expect(await importBlocks()).toEqual({ imported: 100, skippedRows: 0 });
});

it('takes an answer without a list for no empty history', async () => {
  await put(1);
  const client = createClient(backend.url, backend.anonKey, {
    global: { fetch: async () => new Response('null') },
    realtime: { transport: WebSocket as never },
  });
  expect(await importBlocks({ getClient: () => client })).toMatchObject({ error: expect.any(String) });
  expect(await importBlocks()).toEqual({ imported: 1, skippedRows: 0 });
});

it('never writes into the file of somebody who signed in meanwhile', async () => {
  await put(1500);
  const getClient = beforePage(2, () => void store.ensureUser('ben'));
  expect(await importBlocks({ getClient })).toMatchObject({
    imported: 1000,
    error: 'account_switched_mid_import',
  });
  expect([store.countAll().data, store.getMeta(IMPORT_FLAG)]).toEqual([0, null]);
  store.ensureUser(userId);
  expect([store.countAll().data, store.getMeta(IMPORT_FLAG)]).toEqual([1000, null]);
});

it.each<[string, () => Partial<BlockImportDeps>]>([
  ['no_store', () => ({ blockStore: null })],
  ['not_authenticated', () => ({ authManager: null })],
  ['no_user_id', () => ({ authManager: { ensureValidToken: async () => true, getSession: () => null } })],
  ['store_unavailable', () => ({ blockStore: new BlockStore({ userDataDir: folder, engine: null }) })],
  ['no_supabase_client', () => ({ getClient: () => null })],
])('says %s', async (skipped, deps) => {
  expect(await importBlocks(deps())).toEqual({ imported: 0, skipped });
});
