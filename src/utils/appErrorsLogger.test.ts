import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { ONE_MINUTE_MS } from '@workmosaic/shared';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { AppErrorsLogger } from './appErrorsLogger.ts';
import { readTailEvents } from './jsonlTail.ts';

let nowMs: number;
let folder: string;
let log: AppErrorsLogger;

beforeEach(() => {
  nowMs = Date.UTC(2026, 2, 10, 9);
  folder = mkdtempSync(`${tmpdir()}/app-errors-`);
  log = new AppErrorsLogger({
    userDataDir: folder,
    appVersion: '1.2.3',
    platform: 'darwin',
    osVersion: '23.1',
    now: () => nowMs,
  });
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

async function written(): Promise<Record<string, unknown>[]> {
  await log.idle();
  return readTailEvents(log.filePath).events.map(
    ({ ts, app_version, platform, os_version, ...rest }) => rest,
  );
}

it('writes the facts first and lets the event replace them', async () => {
  log.log('write_failed', { platform: 'other', code: 5 });
  await log.idle();
  expect(Object.entries(readTailEvents(log.filePath).events[0] ?? {})).toEqual([
    ['ts', nowMs],
    ['evt', 'write_failed'],
    ['app_version', '1.2.3'],
    ['platform', 'other'],
    ['os_version', '23.1'],
    ['code', 5],
  ]);
});

it('writes one line an hour for one failure and says how many were held back', async () => {
  for (const minute of [0, 10, 20, 70]) {
    nowMs = Date.UTC(2026, 2, 10, 9) + minute * ONE_MINUTE_MS;
    log.log('sync_failed', { reason: 'offline' });
  }
  expect(await written()).toEqual([
    { evt: 'sync_failed', reason: 'offline' },
    { evt: 'sync_failed', reason: 'offline', suppressed_prior: 2 },
  ]);
});

it('tells failures apart by their first discriminating value', async () => {
  log.log('failed', { reason: 0 });
  log.log('failed', { reason: false });
  log.log('failed', { reason: null, stage: 'open' });
  log.log('failed', { reason: null, stage: 'close' });
  log.log('failed', { count: 1 });
  log.log('failed', { count: 2 });
  expect(await written()).toHaveLength(5);
});

it('writes pending counts when asked', async () => {
  for (let i = 0; i < 10; i++) log.log('failed', { reason: 'full', detail: 'x' });
  await log.flushSuppressed();
  await log.flushSuppressed();
  expect((await written()).slice(1)).toEqual([{ evt: 'failed', reason: 'full', suppressed_prior: 9 }]);
});

it('writes the count of an entry that it forgets before the event that took its place', async () => {
  log.log('first');
  log.log('first');
  for (let i = 0; i < 500; i++) log.log('other', { reason: i });
  expect((await written()).slice(-2)).toEqual([
    { evt: 'first', suppressed_prior: 1 },
    { evt: 'other', reason: 499 },
  ]);
});

it('bounds what one event can cost', async () => {
  const circle: Record<string, unknown> = {};
  circle.self = circle;
  log.log('long_text', { text: 'a'.repeat(1000) });
  log.log('long_line', { texts: Array.from({ length: 60 }, () => 'b'.repeat(300)) });
  log.log('endless', circle);
  log.log('', { ignored: true });
  expect(await written()).toEqual([
    { evt: 'long_text', text: 'a'.repeat(300) },
    { evt: 'long_line', _truncated: true },
    { evt: 'endless', _truncated: true },
  ]);
});
