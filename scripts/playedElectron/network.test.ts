import { once } from 'node:events';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { beforeAll, expect, it, onTestFinished, vi } from 'vitest';
import { fetchThroughShell } from '../../src/platform/electron/network.ts';
import { app } from './electron.ts';
import { life } from './life.ts';

vi.mock('electron', () => import('./electron.ts'));

const OUTSIDE = 'https://backend.invalid';

beforeAll(async () => {
  fetchThroughShell();
  const early = fetch(OUTSIDE);
  life.isReady = true;
  app.emit('ready');
  await expect(early).rejects.toThrow('fetch failed');
});

/** The one server outside. */
async function startServer(answer: RequestListener): Promise<void> {
  const server = createServer(answer).listen(0, '127.0.0.1');
  await once(server, 'listening');
  vi.stubEnv('PLAYED_SERVER', `http://127.0.0.1:${(server.address() as AddressInfo).port}`);
  onTestFinished(() => {
    vi.unstubAllEnvs();
    server.closeAllConnections();
    server.close();
  });
}

it('brings what the server answers', async () => {
  await startServer(async (request, response) => {
    const { url, headers } = request;
    const text = (await request.toArray()).join('');
    response
      .writeHead(201, { 'X-Left': '3', 'X-Blocked-By': Buffer.from('防火墙').toString('latin1') })
      .end(JSON.stringify({ url, type: headers['content-type'], text }));
  });
  const body = new URLSearchParams({ code: 'é' });
  const response = await fetch(`${OUTSIDE}/a?b=c`, { method: 'POST', body });
  expect([response.status, response.headers.get('x-left')]).toEqual([201, '3']);
  const type = 'application/x-www-form-urlencoded;charset=UTF-8';
  expect(await response.json()).toEqual({ url: '/a?b=c', type, text: 'code=%C3%A9' });
});

it.each([
  { case: 'within a server', to: '/end', token: true, status: 200 },
  { case: 'elsewhere without a token', to: 'https://other.invalid/end', token: false, status: 200 },
  { case: 'never elsewhere with a token', to: 'https://other.invalid/end', token: true, status: 307 },
  { case: 'not for those who look themselves', to: '/end', token: true, redirect: 'manual', status: 307 },
] as const)('follows a redirect, $case', async ({ to, token, status, ...init }) => {
  await startServer((request, response) => {
    if (request.url === '/end') response.end('there');
    else response.writeHead(307, { Location: to }).end();
  });
  const headers: HeadersInit = token ? { Authorization: 'Bearer secret' } : {};
  const response = await fetch(`${OUTSIDE}/start`, { headers, ...init });
  expect(response.status).toBe(status);
  expect(response.headers.get('location')).toBe(status === 200 ? null : new URL(to, OUTSIDE).href);
});

it('fails as the runtime does, and says why', async () => {
  await expect(fetch('git.firm')).rejects.toThrow(TypeError);
  const failure = (message: string) => ({
    name: 'TypeError',
    message: 'fetch failed',
    cause: expect.objectContaining({ message }),
  });
  await expect(fetch(OUTSIDE)).rejects.toMatchObject(failure('net::ERR_NAME_NOT_RESOLVED'));

  await startServer((request, response) => {
    if (request.url === '/moved') response.writeHead(302, { Location: 'https://portal.invalid/in' }).end();
    if (request.url === '/torn') response.write('half', () => request.socket.destroy());
    if (request.url === '/slow') response.write('half');
  });
  await expect(fetch(`${OUTSIDE}/moved`, { redirect: 'error' })).rejects.toMatchObject(
    failure('Redirected to https://portal.invalid'),
  );
  const torn = await fetch(`${OUTSIDE}/torn`);
  await expect(torn.text()).rejects.toMatchObject(failure('aborted'));

  for (const path of ['/silent', '/slow']) {
    const limit = new AbortController();
    const text = fetch(OUTSIDE + path, { signal: limit.signal }).then((response) => {
      queueMicrotask(() => limit.abort(new Error('enough')));
      return response.text();
    });
    if (path === '/silent') limit.abort(new Error('enough'));
    await expect(text).rejects.toThrow('enough');
  }
});

it('leaves what stays within this computer to the runtime', async () => {
  await startServer((request, response) => response.end(request.headers['user-agent']));
  expect(await (await fetch(process.env.PLAYED_SERVER!)).text()).toBe('node');
});
