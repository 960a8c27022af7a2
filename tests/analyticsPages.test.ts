import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, it, onTestFinished } from 'vitest';
import { openDrawnPages } from '../scripts/tools/drawnPages.ts';
import { SCREENS } from '../src/ui/standIn/screens.ts';

/** An analytics service that asks for recordings and has a script for every address. `asked` lists the paths. */
async function anAnalyticsHost() {
  const asked: string[] = [];
  const server = createServer((request, response) => {
    const path = new URL(request.url ?? '', 'http://host').pathname;
    asked.push(path);
    response.setHeader('Access-Control-Allow-Origin', request.headers.origin ?? '*');
    response.setHeader('Access-Control-Allow-Headers', 'content-type');
    request.resume();
    if (path.endsWith('.js'))
      return void response.setHeader('Content-Type', 'text/javascript').end('foreign = 1');
    const sessionRecording = { endpoint: '/s/', recorderVersion: 'v2', sampleRate: null };
    response.setHeader('Content-Type', 'application/json');
    response.end(JSON.stringify({ sessionRecording, supportedCompression: [], flags: {}, surveys: true }));
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void server.close());
  return { asked, url: `http://127.0.0.1:${(server.address() as AddressInfo).port}` };
}

/** The client sends nothing of a browser that a program seems to drive. */
const A_PERSON = {
  userAgent:
    'Mozilla/5.0 (X11; Linux x86_64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/130.0.0.0 Safari/537.36',
  script: `Object.defineProperties(Navigator.prototype, { webdriver: { value: false }, userAgentData: { value: undefined } })`,
};

it('records the first steps with analytics, with no script from outside', async () => {
  const { asked, url } = await anAnalyticsHost();
  const pages = await openDrawnPages();
  onTestFinished(() => pages.close());
  const welcome = SCREENS.find(({ name }) => name.endsWith('welcome'))!;
  const values = JSON.stringify({ analyticsKey: 'phc_key', analyticsHost: url });
  const script = `${A_PERSON.script}; desktopAPI.pageValues = ${values}`;
  const page = await pages.draw(welcome, { state: 'new', realTime: true, ...A_PERSON, script });

  // What was recorded before the host had answered is sent with the next thing that happens on the page.
  const move = async () => {
    for (const at of [100, 200]) await page.mouse.move(at, at);
    return asked;
  };
  await expect.poll(move, { timeout: 90_000, interval: 500 }).toContain('/s/');
  expect(asked.filter((path) => path.endsWith('.js'))).toEqual([]);
  const load = `new Promise((done) => document.head.append(Object.assign(document.createElement('script'), {
    src: '${url}/other.js', onload: () => done('loaded'), onerror: () => done('refused') })))`;
  expect(await page.evaluate(load)).toBe('refused');
}, 120_000);
