import { execFile } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { promisify } from 'node:util';
import { it } from 'vitest';

const root = resolve(import.meta.dirname, '..');
const LIMIT_MS = 180_000;

/** A process of its own for every day: the player takes the time zone and the network of the whole process. */
async function play(...args: string[]): Promise<string> {
  const command = ['--import', 'tsx', 'scripts/day.ts', ...args];
  const { stdout } = await promisify(execFile)(process.execPath, command, { cwd: root });
  return stdout;
}

it.concurrent.for(['ordinary', 'scattered', 'bad'])(
  'tells the %s day as it was',
  { timeout: LIMIT_MS },
  async (day, { expect }) => {
    const timeline = await play(`days/${day}.json`, '--json');
    await expect(timeline).toMatchFileSnapshot(`../days/timelines/${day}.txt`);
  },
);

it.concurrent('prints a day for people, and returns to the work behind the browser once a page is left', {
  timeout: LIMIT_MS,
}, async ({ expect, onTestFinished }) => {
  const folder = mkdtempSync(join(tmpdir(), 'day-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const path = join(folder, 'day.json');
  const page = { url: 'https://docs.example.com/plan', title: 'Plan', seconds: 310 };
  const day = {
    platform: 'darwin',
    timezone: 'Europe/Berlin',
    start: '2026-03-10T09:00:00+01:00',
    labels: [{ match: 'docs.example.com', label: 'Quarterly planning' }],
    events: [
      { at: '00:00:00', focus: { app: 'Xcode', title: 'Login.swift', pid: 42 } },
      { at: '00:12:00', visit: { browser: 'Google Chrome', tab: 7, ...page } },
      { at: '01:00:00', input: false },
      { at: '02:00:00', end: true },
    ],
  };
  writeFileSync(path, JSON.stringify(day));
  expect(await play(path)).toMatchInlineSnapshot(`
      "Tuesday, 10 March 2026: 1 h 1 min
        09:00 – 09:12      12 min  Working in Xcode    Xcode
        09:12 – 09:17       5 min  Quarterly planning  docs.example.com
        09:17 – 10:01      44 min  Working in Xcode    Xcode
      "
    `);
  writeFileSync(path, JSON.stringify({ ...day, events: [{ at: '1:60', end: true }] }));
  await expect(play(path)).rejects.toThrow(/such as "01:30:00"\n.*at events\[0\]\.at/);
});
