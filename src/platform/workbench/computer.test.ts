import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { controlPageAt } from '../../../scripts/tools/controlPage.ts';
import { patience } from '../testing/platform.contract.ts';
import { startTestWorkbench } from './testing/startTestWorkbench.ts';
import type { WorkbenchWindow } from './window.ts';

type Started = Awaited<ReturnType<typeof startTestWorkbench>>;

vi.setConfig({ testTimeout: 120_000 });
let started: Started;
beforeAll(async () => {
  started = await startTestWorkbench();
});
afterAll(() => started.stop());

async function openPage({ workbench }: Started) {
  const window = workbench.platform.windows.create({ role: 'main', title: 'Test', show: true });
  await window.loadPage();
  return window as WorkbenchWindow;
}

it('cuts the program and its pages off the network, and leaves them each other', async () => {
  const { desktop } = started.workbench;
  const elsewhere = createServer((_, response) =>
    response.setHeader('Access-Control-Allow-Origin', '*').end('here'),
  );
  await new Promise<void>((listening) => elsewhere.listen(0, '127.0.0.1', listening));
  const url = `http://127.0.0.1:${(elsewhere.address() as AddressInfo).port}/`;
  const window = await openPage(started);
  const fromPage = () => window.evaluate(`fetch('${url}').then((answer) => answer.text(), () => 'nothing')`);
  const fromProgram = () =>
    fetch(url).then(
      (answer) => answer.text(),
      () => 'nothing',
    );
  const bothGet = (answer: string) =>
    vi.waitFor(
      async () => expect([await fromProgram(), await fromPage()]).toEqual([answer, answer]),
      patience,
    );

  await bothGet('here');
  desktop.setOnline(false);
  await bothGet('nothing');
  await window.loadPage({ query: { again: '1' } });
  expect(window.url()).toContain('again=1');
  desktop.setOnline(true);
  await bothGet('here');
  elsewhere.close();
  window.destroy();
});

it('takes program and pages to another time zone', async () => {
  const { desktop, platform } = started.workbench;
  const window = await openPage(started);
  const home = desktop.timeZone;
  // Browser and program may know the machine's own zone by different names.
  const zoneOfPage = () => window.evaluate('Intl.DateTimeFormat().resolvedOptions().timeZone');
  const homeOfPage = await zoneOfPage();
  desktop.setTimeZone('Asia/Tokyo');
  const instant = Date.UTC(2026, 0, 1);
  expect(new Date(instant).getHours()).not.toBe(9);
  expect([await platform.app.timeZone(), new Date(instant).getHours()]).toEqual(['Asia/Tokyo', 9]);
  expect(await window.evaluate(`new Date(${instant}).getHours()`)).toBe(9);
  desktop.setTimeZone(home);
  await platform.app.timeZone();
  expect(await zoneOfPage()).toBe(homeOfPage);
  window.destroy();
});

it('tells a page when the person leaves its window and comes back, though nobody sees it', async () => {
  const { desktop, controlUrl } = started.workbench;
  const { act } = controlPageAt(controlUrl);
  const window = await openPage(started);
  await window.evaluate(`void (globalThis.told = [],
    ['focus', 'blur'].forEach((event) => addEventListener(event, () => told.push(event))))`);
  const press = { type: 'mousePressed', x: 5, y: 5, button: 'left', clickCount: 1 };

  window.show();
  desktop.bringToFront({ name: 'Somewhere else' });
  window.show();
  await act({ do: 'front', application: { name: 'Somewhere else' } });
  for (const type of ['mouseMoved', 'mousePressed', 'mouseReleased']) {
    await act({
      do: 'input',
      id: window.id,
      input: { method: 'dispatchMouseEvent', params: { ...press, type } },
    });
  }
  expect(await window.evaluate('told')).toEqual(['focus', 'blur', 'focus', 'blur', 'focus']);
  expect(window.isFocused()).toBe(true);
  window.destroy();
});

it('keeps what a page stored and what was encrypted over a restart', async () => {
  const first = await startTestWorkbench();
  const page = await openPage(first);
  await page.evaluate(`localStorage.setItem('view', 'week')`);
  const encrypted = await first.workbench.platform.secrets.encrypt('token');
  await first.workbench.close();

  const second = await startTestWorkbench({ dataFolder: first.dataFolder });
  expect(await (await openPage(second)).evaluate(`localStorage.getItem('view')`)).toBe('week');
  expect(await second.workbench.platform.secrets.decrypt(encrypted)).toBe('token');
  // The port is the same too, unless another program of this machine took it meanwhile.
  expect(new URL(second.workbench.controlUrl).pathname).toBe(new URL(first.workbench.controlUrl).pathname);
  await second.stop();
});

it('opens the first page with the browser, and has what it asks wait for its window', async () => {
  const first = await startTestWorkbench({ expectWindow: true });
  first.workbench.platform.channels.handle('test:name', () => 'Workmosaic');
  const window = await openPage(first);
  expect([await window.evaluate('asked'), window.isLoading()]).toEqual(['Workmosaic', false]);
  await first.stop();
});

it('clicks where the person points in the picture of a zoomed window', async () => {
  const window = await openPage(started);
  window.setZoomFactor(2);
  const { width } = window.contentSize();
  await vi.waitFor(async () => expect(await window.evaluate('innerWidth')).toBe(width / 2), patience);
  await window.evaluate('void addEventListener("mousedown", (event) => { clickedX = event.clientX; })');
  const input = {
    method: 'dispatchMouseEvent',
    params: { type: 'mousePressed', x: 500, y: 40, button: 'left' },
  };
  const action = JSON.stringify({ do: 'input', id: window.id, input });
  // The browser drops what a person does to a page that it has not drawn yet.
  await vi.waitFor(async () => {
    await fetch(new URL('do', started.workbench.controlUrl), { method: 'POST', body: action });
    expect(await window.evaluate('globalThis.clickedX')).toBe(250);
  }, patience);
  window.destroy();
});

it('has no file for an address that names none', async () => {
  const window = await openPage(started);
  const paths = JSON.stringify(['/%E0', '/%00', '/index.html/inside', '/..%2Fbridge.js']);
  const statuses = `Promise.all(${paths}.map((path) => fetch(path).then(({ status }) => status)))`;
  expect(await window.evaluate(statuses)).toEqual([404, 404, 404, 404]);
  window.destroy();
});

it('lets nobody play the computer who does not know its address', async () => {
  const { controlUrl, desktop } = started.workbench;
  const lock = (url: string) =>
    fetch(new URL('do', url), { method: 'POST', body: JSON.stringify({ do: 'lock', on: true }) });
  expect((await lock(new URL('/', controlUrl).href)).status).toBe(404);
  expect(desktop.locked).toBe(false);
  expect((await lock(controlUrl)).status).toBe(204);
  expect(desktop.locked).toBe(true);
});
