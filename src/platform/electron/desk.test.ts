import type { EventEmitter } from 'node:events';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { life } from '../../../scripts/playedElectron/life.ts';
import { noticeCenter } from '../../../scripts/playedElectron/notices.ts';
import { notices } from './desk.ts';

const shown = vi.hoisted(() => [] as WeakRef<EventEmitter>[]);
vi.mock('electron', async () => {
  const played = await import('../../../scripts/playedElectron/electron.ts');
  class Notification extends played.Notification {
    constructor(options: object) {
      super(options);
      shown.push(new WeakRef(this));
    }
  }
  return { ...played, Notification };
});

beforeEach(() => {
  life.isReady = true;
  noticeCenter.takesNotices = true;
});
afterEach(() => void vi.useRealTimers());

it('hears the click on a notice that had moved on to the action center', async () => {
  const onClick = vi.fn();
  notices.show({ title: 'Break over', body: '', onClick });
  shown[0].deref()!.emit('close', { reason: 'timedOut' });
  // What was looked at stays in memory until then.
  await new Promise(setImmediate);
  setFlagsFromString('--expose_gc');
  runInNewContext('gc')();
  shown[0].deref()?.emit('click');
  expect(onClick).toHaveBeenCalledOnce();
});

it('shows the first notice once the system takes notices, unless its sender has another way', async () => {
  vi.useFakeTimers();
  noticeCenter.takesNotices = false;
  const [first, other, onFailed] = [vi.fn(), vi.fn(), vi.fn()];
  notices.show({ title: 'First', body: '', onShow: first });
  notices.show({ title: 'Blocked', body: '', onShow: other, onFailed });
  await vi.advanceTimersByTimeAsync(20_000);
  expect(onFailed).toHaveBeenCalledExactlyOnceWith('Not allowed');
  noticeCenter.takesNotices = true;
  await vi.advanceTimersByTimeAsync(60_000);
  expect([first, other].map(({ mock }) => mock.calls.length)).toEqual([1, 0]);
});
