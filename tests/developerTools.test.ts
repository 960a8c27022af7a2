import { execFileSync, spawnSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import type { StatsSnapshot } from '../src/bridge/channels/blocking.ts';
import { startOnFake } from '../src/main/testing/startOnFake.ts';
import { aRunningProgram } from './runningProgram.ts';

const startAt = '2026-03-10T09:00:00';
const hasUnzip = !spawnSync('unzip', ['-v']).error;

it('has none of the developer’s channels in a packaged build', async () => {
  const { ask, channels } = await startOnFake({ packaged: true });
  expect(channels().filter((name) => /^(dev|debug|deltas):/.test(name))).toEqual([
    'dev:isAvailable',
    'deltas:export',
  ]);
  expect(await ask('dev:isAvailable')).toBe(false);
});

it('sets the allowance so that it lasts, and rolls the day over', async () => {
  const { ask, live, mainState, signUp } = await aRunningProgram({ startAt });
  await signUp('ada@example.com');
  await live(1);
  const todaysRow = () => mainState.services.blockStore!.getUnblockDay('2026-03-10');
  expect(await ask('dev:setBlocks', '', -1)).toEqual({ success: false, error: 'no_valid_values' });
  expect(await ask('dev:setBlocks', '3.7')).toEqual({ success: true, blocks_left: 3 });
  expect(todaysRow()).toMatchObject({ unblocks_used: 2, daily_quota: 5 });
  expect(await ask('dev:setBlocks', 8, 6)).toEqual({ success: true, blocks_left: 8, daily_quota: 8 });
  expect(await ask('dev:getBlocks')).toEqual({ success: true, blocksLeft: 8, dailyQuota: 8 });
  expect(await ask('dev:forceRollover')).toEqual({
    success: true,
    blocks_left: 8,
    daily_quota: 8,
    streak: 1,
  });
  expect(await ask('debug:simulateBlocksReset')).toMatchObject({ rolled: true, after: { streak: 2 } });
  await ask('debug:setLastBlocksReset', 2);
  expect(await ask('debug:blocksStatus')).toMatchObject({ hours_since_reset: 2 });
});

it('erases the statistics, unless the backend can’t', async () => {
  const { ask, desktop, live, network, signUp, window } = await aRunningProgram({ startAt });
  expect(await ask('dev:clearAllStats')).toEqual({ success: false, error: 'not_authenticated' });
  await signUp('ada@example.com');
  desktop.bringToFront({ name: 'Code', title: 'login.ts — webapp' });
  await live(8);
  desktop.setAtKeyboard(false);
  await live(25);
  const rows = async () => ((await ask('stats:getSnapshot')) as StatsSnapshot).taskEvents.length;
  network.isBackendReachable = false;
  expect(await ask('dev:clearAllStats')).toMatchObject({ error: expect.stringMatching(/^delete_failed: /) });
  expect(await rows()).toBe(1);
  network.isBackendReachable = true;
  expect(await ask('dev:clearAllStats')).toEqual({ success: true });
  expect(window.pushes).toContainEqual(['stats:event', { kind: 'cleared' }]);
  await live(5);
  expect(await rows()).toBe(0);
});

it.skipIf(!hasUnzip)('exports a person’s own lines as an archive that the system opens', async () => {
  const { ask, desktop, folder, live, signUp, state } = await aRunningProgram({ startAt });
  expect(await ask('deltas:export')).toEqual({ success: false, error: 'no_ledgers' });
  await signUp('ada@example.com');
  for (const name of ['Code', 'Mail']) {
    desktop.bringToFront({ name, title: 'Größe' });
    await live(1);
  }
  const path = join(folder, 'data.zip');
  expect([await ask('deltas:export'), existsSync(path)]).toEqual([{ success: false, canceled: true }, false]);
  state.savePath = path;
  expect(await ask('deltas:export')).toEqual({ success: true, path, files: ['task-spans.jsonl'] });
  const exported = () => execFileSync('unzip', ['-p', path, 'task-spans.jsonl'], { encoding: 'utf8' });
  expect(exported()).toBe(readFileSync(join(folder, 'user', 'logs', 'task-spans.jsonl'), 'utf8'));

  desktop.bringToFront({ name: 'Finder', title: '' });
  await ask('auth:signOut');
  expect(await ask('deltas:export')).toEqual({ success: false, error: 'no_ledgers' });
  await signUp('grace@example.com');
  for (const name of ['Figma', 'Notes']) {
    desktop.bringToFront({ name, title: 'Landing page' });
    await live(1);
  }
  await ask('deltas:export');
  expect(exported()).toContain('app:Figma');
  expect(exported()).not.toContain('app:Code');
});
