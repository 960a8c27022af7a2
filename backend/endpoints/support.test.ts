import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { type RunningBackend, startBackend } from '../server.ts';

const dataFolder = mkdtempSync(join(tmpdir(), 'support-'));
let backend: RunningBackend;
let token = '';

const post = (path: string, body: object, bearer = token) =>
  fetch(backend.url + path, {
    method: 'POST',
    headers: {
      'content-type': 'application/json',

      authorization: `Bearer ${bearer}`,
    },
    body: JSON.stringify(body),
  });

beforeAll(async () => {
  backend = await startBackend({ port: 0, dataFolder });
  const account = { email: 'ada@example.com', password: 'correct horse battery' };
  token = (await (await post('/auth/v1/signup', account)).json()).access_token;
});
afterAll(async () => {
  await backend.stop();
  rmSync(dataFolder, { recursive: true });
});

it.each([
  ['How do I set up a schedule?', { path: '/blocks', tab: 'settings' }],
  ['I want to block social media', { path: '/blocks', tab: 'blocked' }],
  ['Link my Jira tickets', { path: 'settings', tab: 'integrations' }],
  ['Where is that?', { path: 'settings', tab: 'personalization' }],
  ['Where is my data stored?', { path: 'settings', tab: 'system' }],
  ['Can my boss see what I do?', { path: 'settings', tab: 'team' }],
  ['Where can I buy it?', undefined],
])('answers %j', async (message, navigate) => {
  const conversationHistory = [{ role: 'user', content: 'Is there a light theme?' }];
  const reply = await post('/functions/v1/chat-support', { message, conversationHistory });
  expect(await reply.json()).toEqual({ message: expect.any(String), navigate });
});

it('chats only with who is signed in, and finds a page for whoever has the key', async () => {
  const page = (apikey: string) =>
    fetch(`${backend.url}/functions/v1/resolve-demo-url?q=cats%20%26%20dogs`, { headers: { apikey } });
  expect((await post('/functions/v1/chat-support', { message: 'Hello' }, backend.anonKey)).status).toBe(401);
  expect((await page('wrong')).status).toBe(401);
  expect((await (await page(backend.anonKey)).json()).url).toMatch(/^https:.*=cats%20%26%20dogs$/);
});
