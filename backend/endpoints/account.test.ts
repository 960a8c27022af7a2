import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ONE_HOUR_MS } from '@workmosaic/shared';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { type RunningBackend, startBackend } from '../server.ts';

const ADDRESS = 'ann@example.com';
const PASSWORD = 'correct horse';
const folder = mkdtempSync(join(tmpdir(), 'wm-account-'));
let nowMs = Date.parse('2026-03-02T09:00:00Z');
let backend: RunningBackend;

beforeAll(async () => {
  backend = await startBackend({ port: 0, dataFolder: folder, now: () => nowMs });
  await post('signup', { email: ADDRESS, password: PASSWORD });
});
afterAll(async () => {
  await backend.stop();
  rmSync(folder, { recursive: true, force: true });
});

/** Returns the HTTP status. */
const post = async (path: string, body: object): Promise<number> => {
  const headers = { 'content-type': 'application/json' };
  return (
    await fetch(`${backend.url}/auth/v1/${path}`, { method: 'POST', headers, body: JSON.stringify(body) })
  ).status;
};

async function mailedCode(): Promise<string> {
  await post('otp', { email: ADDRESS });
  const mails = await fetch(`${backend.url}/mails`, { headers: { accept: 'application/json' } });
  return /^\d{8}/.exec((await mails.json())[0].subject)![0];
}

const typeCode = (token: string, email = ADDRESS) => post('verify', { email, token, type: 'email' });
const typePassword = (password: string, email = ADDRESS) =>
  post('token?grant_type=password', { email, password });

it.each([
  { proof: 'code', mostTries: 5, right: mailedCode, type: typeCode, wrongStatus: 403 },
  { proof: 'password', mostTries: 10, right: async () => PASSWORD, type: typePassword, wrongStatus: 400 },
])('lets nobody guess a $proof without end', async ({ mostTries, right, type, wrongStatus }) => {
  const mistype = async (times: number) => {
    // A new code and another spelling of the address don't reset the count of wrong tries.
    for (let time = 0; time < times; time++) {
      await right();
      expect(await type('wrong', ADDRESS.toUpperCase())).toBe(wrongStatus);
    }
  };
  await mistype(mostTries - 1);
  expect(await type(await right())).toBe(200);

  await mistype(mostTries);
  expect(await type(await right())).toBe(429);
  nowMs += ONE_HOUR_MS + 1;
  expect(await type(await right())).toBe(200);
});

it('takes only the newest code, once and within an hour', async () => {
  const old = await mailedCode();
  const newest = await mailedCode();
  expect([await typeCode(old), await typeCode(newest), await typeCode(newest)]).toEqual([403, 200, 403]);
  const late = await mailedCode();
  nowMs += ONE_HOUR_MS + 1;
  expect(await typeCode(late)).toBe(403);
});

it('keeps the password of whoever signed up first until the address is confirmed', async () => {
  const email = 'first@example.com';
  await fetch(`${backend.url}/sessions/confirmation`, {
    method: 'POST',
    body: new URLSearchParams({ on: '1' }),
  });
  await post('signup', { email, password: PASSWORD });
  await post('signup', { email, password: 'another horse' });
  const mails = await fetch(`${backend.url}/mails`, { headers: { accept: 'application/json' } });
  const [{ text }] = await mails.json();
  const [token] = /\d{8}/.exec(text)!;
  expect(await post('verify', { email, token, type: 'recovery' })).toBe(403);
  expect(await post('verify', { email, token, type: 'signup' })).toBe(200);
  const usedLink = await fetch(/http\S+/.exec(text)![0]);
  expect([usedLink.status, await usedLink.text()]).toEqual([403, expect.stringContaining('no longer works')]);
  expect([await typePassword('another horse', email), await typePassword(PASSWORD, email)]).toEqual([
    400, 200,
  ]);
});
