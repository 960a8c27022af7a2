import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { getAppErrorsLogger } from '../../utils/appErrorsLogger.ts';
import { readTailEvents } from '../../utils/jsonlTail.ts';
import { startOnFake } from '../testing/startOnFake.ts';
import { decideRendererRecovery } from './decideRendererRecovery.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it.each([
  { minutes: [0, 1, 2], actions: ['reload', 'reload', 'give_up'] },
  { minutes: [0, 3, 5.5], actions: ['reload', 'reload', 'reload'] },
  { minutes: [0, 3, 4, 8], actions: ['reload', 'reload', 'give_up', 'give_up'] },
])('answers crashes at minutes $minutes with $actions', ({ minutes, actions }) => {
  const crashTimes: number[] = [];
  const decide = (minute: number) =>
    decideRendererRecovery({
      role: 'main',
      reason: 'crashed',
      isQuitting: false,
      crashTimes,
      now: minute * 60_000,
    });
  expect(minutes.map(decide)).toEqual(actions);
});

it('reloads a crashed page, but not one that keeps crashing', async () => {
  const { window, emit, state, platform } = await startOnFake();
  const crash = async (reason: string) => {
    emit('pageProcessGone', { window, reason, exitCode: 5, url: 'file:///index.html' });
    await vi.advanceTimersByTimeAsync(300);
  };
  await crash('killed');
  expect(window.loads).toBe(1);
  for (let i = 0; i < 4; i++) await crash('crashed');
  expect([window.loads, state.errorBoxes.map(({ title }) => title)]).toEqual([
    3,
    ['Workmosaic window crashed'],
  ]);
  await getAppErrorsLogger()!.idle();
  const log = readTailEvents(`${platform.app.paths.userData}/logs/app-errors.jsonl`);
  const deaths = log.events.filter(({ evt }) => evt === 'renderer_process_gone');
  expect(deaths.map(({ reason, recovery }) => [reason, recovery])).toEqual([
    ['killed', 'none'],
    ['crashed', 'reload'],
  ]);
});

it('loads the page again for whoever opens the window after the system took its memory', async () => {
  const { window, emit } = await startOnFake();
  window.close();
  emit('pageProcessGone', { window, reason: 'memory-eviction', exitCode: 0, url: 'file:///index.html' });
  await vi.advanceTimersByTimeAsync(300);
  expect(window.loads).toBe(1);
  for (let i = 0; i < 2; i++) {
    emit('activate', undefined);
    window.close();
  }
  expect(window.loads).toBe(2);
});

it.each(['oom', 'killed'])('takes a dead blocker away (%s)', async (reason) => {
  const { emit, mainState, platform } = await startOnFake();
  const blocker = platform.windows.create({ role: 'blocker', title: '', show: true });
  mainState.blockerWindow = blocker;
  emit('pageProcessGone', { window: blocker, reason, exitCode: 1, url: 'x?blocker=true' });
  expect([blocker.isDestroyed(), mainState.blockerWindow]).toEqual([true, null]);
});
