import { once } from 'node:events';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { chromium } from 'playwright-core';
import { expect, it, onTestFinished, vi } from 'vitest';
import { startBackend } from '../backend/server.ts';
import { LocalServer } from '../src/localServer/index.ts';
import { findChromium } from '../src/platform/workbench/findChromium.mjs';
import { aRunningProgram } from './runningProgram.ts';

/** A page of somebody else on this machine, in a real browser. It stays open when its server has gone. */
async function aForeignPage() {
  const server = createServer((_, response) =>
    response.setHeader('Content-Type', 'text/html').end('<p>Hello'),
  );
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;
  const browser = await chromium.launch({ executablePath: findChromium()! });
  onTestFinished(async () => {
    await browser.close();
    server.close();
  });
  const page = await browser.newPage();
  await page.goto(`http://127.0.0.1:${port}/`);
  const endServer = async () => {
    server.closeAllConnections();
    await new Promise((closed) => server.close(closed));
  };
  return { page, port, endServer };
}

it("gives a foreign page neither the extensions' key nor a say at the local backend", async () => {
  const { mainState, backend, signUp } = await aRunningProgram();
  await signUp('ada@example.com');
  const { page } = await aForeignPage();
  const read = (url: string, init?: RequestInit) =>
    page.evaluate(([url, init]) => fetch(url, init).then((answer) => answer.text(), String), [
      url,
      init,
    ] as const);

  const info = `http://127.0.0.1:${mainState.services.localServer!.port}/info`;
  const [popUp] = await Promise.all([page.waitForEvent('popup'), page.evaluate(`void open('${info}')`)]);
  await popUp.waitForLoadState();
  expect(await popUp.content()).toContain('browser extensions may connect');
  expect(await read(info, { cache: 'force-cache' })).not.toContain('apiKey');
  expect((await fetch(info)).headers.get('cache-control')).toBe('no-store');

  const flow = 'redirect_to=http://127.0.0.1:53682&code_challenge=a&code_challenge_method=S256';
  expect(await read(`${backend.url}/auth/v1/AUTHORIZE?${flow}`)).toContain('Failed to fetch');
  await page.evaluate(`fetch('${backend.url}/sessions/confirmation', {
    method: 'POST', mode: 'no-cors', body: new URLSearchParams({ on: '1' }) })`);
  expect(await (await fetch(`${backend.url}/sessions`)).text()).toContain('They can be used at once');

  await page.goto(`${backend.url}/sessions`);
  await page.getByRole('button', { name: 'Ask for a confirmation' }).click();
  await page.getByText('They wait until').waitFor();
});

it('gives the key to no page that another program left open on its port', async () => {
  const { page, port, endServer } = await aForeignPage();
  await endServer();
  const link = new LocalServer({} as never, null, null, { ports: [port] });
  await link.start();
  onTestFinished(() => link.stop());
  const answer = await page.evaluate(`fetch('/info').then((answer) => answer.text())`);
  expect(answer).toContain('browser extensions may connect');
});

it('logs no failure on a first start, and sets a damaged file of the backend aside', async () => {
  const { folder, live } = await aRunningProgram();
  await live(1);
  const errors = join(folder, 'user', 'logs', 'app-errors.jsonl');
  expect(existsSync(errors) ? readFileSync(errors, 'utf8') : '').not.toContain('day_rollover_failed');

  const dataFolder = join(folder, 'damaged');
  mkdirSync(dataFolder);
  writeFileSync(join(dataFolder, 'backend.sqlite'), 'no database '.repeat(1000));
  const told = vi.spyOn(console, 'error');
  await (await startBackend({ port: 0, dataFolder })).stop();
  expect(told).toHaveBeenCalledWith(expect.stringContaining('backend.sqlite.damaged-'));
});
