import { expect, it, vi } from 'vitest';
import { createFakePlatform } from '../../platform/fake/createFakePlatform.ts';
import type { SystemTools, UpdateClient } from '../../platform/platform.ts';
import { JumpingClock } from '../../utils/testing/jumpingClock.ts';
import { stopBundlePlugins } from './stopBundlePlugins.ts';
import { POLL_INTERVAL_MS, WorkmosaicUpdater } from './workmosaicUpdater.ts';

it('looks for a new version from time to time and installs it at once', async () => {
  const order: string[] = [];
  let downloaded = (_update: { version: string }) => {};
  const updates = {
    check: vi.fn(async () => Promise.reject(new Error('offline'))),
    onDownloaded(listener) {
      downloaded = listener;
      return () => undefined;
    },
    onError: () => () => undefined,
    quitAndInstall: () => void order.push('install'),
  } satisfies UpdateClient;
  const clock = new JumpingClock(0);
  const updater = new WorkmosaicUpdater({ ...createFakePlatform().platform, updates, timers: clock });
  updater.onBeforeQuitAndInstall(() => {
    order.push('quitting');
    return () => undefined;
  });

  updater.startPeriodicChecks();
  updater.startPeriodicChecks();
  await clock.advanceTo(29_999);
  expect(updates.check).toHaveBeenCalledTimes(0);
  await clock.advanceTo(POLL_INTERVAL_MS);
  expect(updates.check).toHaveBeenCalledTimes(2);
  expect(await updater.checkForUpdates()).toBeNull();

  downloaded({ version: '2.0.0' });
  expect(order).toEqual(['quitting', 'install']);
  updater.cleanup();
  await clock.advanceTo(3 * POLL_INTERVAL_MS);
  expect(updates.check).toHaveBeenCalledTimes(3);
});

it('ends the extensions that run from its own bundle before an update replaces it', () => {
  const { platform } = createFakePlatform({
    executable: '/Applications/My Mosaic.app/Contents/MacOS/Workmosaic',
  });
  const ran: string[] = [];
  const runSync: SystemTools['runSync'] = (program, args) => {
    ran.push([program, ...args].join(' '));
    return { code: program === 'pgrep' ? 0 : 1, timedOut: false, stdout: '4711\n', stderr: '' };
  };

  stopBundlePlugins(platform.app.paths.executable, { ...platform.tools, runSync });
  expect(ran).toEqual([
    'pgrep -f /Applications/My Mosaic\\.app/Contents/PlugIns',
    'kill -TERM 4711',
    'kill -0 4711',
  ]);
});
