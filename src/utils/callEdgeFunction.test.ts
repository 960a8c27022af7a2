import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { callEdgeFunction } from './callEdgeFunction.ts';

const signedIn = { ensureValidToken: async () => true, getSession: () => ({ access_token: 'token' }) };
const received: Pick<IncomingMessage, 'method' | 'url' | 'headers'>[] = [];
/** The function's name says with which status the body is answered. */
const server = createServer(async (request, response) => {
  received.push(request);
  const body = (await request.toArray()).join('');
  const status = Number(request.url?.split('/').at(-1));
  if (status) response.writeHead(status).end(JSON.parse(body).say);
});

beforeAll(async () => {
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  vi.stubEnv('SUPABASE_URL', `http://127.0.0.1:${(server.address() as AddressInfo).port}`);
});
afterAll(() => {
  vi.unstubAllEnvs();
  server.closeAllConnections();
  server.close();
});

it.each([
  ['json', 200, '{"a":1}', { a: 1 }],
  ['json', 200, 'no json', {}],
  ['json', 200, '<html>', { message: 'A web page came in place of an answer' }],
  ['text', 201, 'plain', 'plain'],
  ['json', 422, '{"error":"too long"}', { message: 'too long', status: 422 }],
  ['json', 400, '{"reason":"x"}', { message: '{"reason":"x"}', status: 400 }],
  ['json', 500, '<html>', { message: '{}', status: 500 }],
  ['text', 503, 'busy', { message: 'busy', status: 503 }],
] as const)('reads a %s answer with status %i: %s', async (parse, status, say, expected) => {
  const answer = await callEdgeFunction(signedIn, String(status), { body: { say }, parse }).catch(
    ({ message, status }) => ({ message, status }),
  );
  expect(answer).toEqual(expected);
  expect(received.at(-1)).toMatchObject({
    method: 'POST',
    url: `/functions/v1/${status}`,
    headers: { authorization: 'Bearer token', 'content-type': 'application/json' },
  });
});

it('sends nothing without a live session, and waits no longer than told', async () => {
  const before = received.length;
  await expect(callEdgeFunction(null, 'any')).rejects.toThrow('AuthManager not available');
  const dead = { ...signedIn, ensureValidToken: async () => false };
  await expect(callEdgeFunction(dead, 'any')).rejects.toMatchObject({
    message: 'AUTH_SESSION_INVALID',
    code: 'auth_dead',
  });
  const empty = { ...signedIn, getSession: () => null };
  await expect(callEdgeFunction(empty, 'any')).rejects.toThrow('No authentication token available');
  const other = { ...signedIn, getSession: () => ({ access_token: 'token', user: { id: 'bea' } }) };
  await expect(callEdgeFunction(other, 'any', { expectedUserId: 'ann' })).rejects.toMatchObject({
    code: 'account_switch',
  });
  expect(received).toHaveLength(before);
  await expect(callEdgeFunction(signedIn, 'silent', { timeoutMs: 20 })).rejects.toThrow(/timeout/);
});
