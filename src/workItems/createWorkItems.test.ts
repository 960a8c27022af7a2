import { expect, it, onTestFinished, vi } from 'vitest';
import { createFakePlatform } from '../platform/fake/createFakePlatform.ts';
import { waitForBackend } from '../utils/fetchBackend.ts';
import { JumpingClock } from '../utils/testing/jumpingClock.ts';
import { untilIdle } from '../utils/testing/untilIdle.ts';
import { createWorkItems } from './createWorkItems.ts';
import { aFolder, aGate, NOW } from './testing/fixtures.ts';

it('syncs once the backend that plays the vendors is open', async () => {
  const backend = aGate();
  waitForBackend(backend.pass());
  onTestFinished(backend.open);
  const log = vi.fn();
  const workItems = createWorkItems({
    userDataDir: aFolder(),
    encryption: createFakePlatform({}).platform.secrets,
    openExternal: async () => undefined,
    currentUserId: () => 'ada',
    log,
    clock: new JumpingClock(NOW),
    taskEventStore: undefined,
    authManager: { getAccessToken: async () => null } as never,
    logger: { log: () => undefined } as never,
  });
  onTestFinished(() => workItems.stop());
  workItems.store.updateConnection('ada', 'github', { needs_reconnect: false, connected_at: NOW });

  workItems.start();
  await untilIdle();
  expect(log).not.toHaveBeenCalled();
  backend.open();
  await vi.waitFor(() => expect(log).toHaveBeenCalledWith('needs_reconnect'));
});
