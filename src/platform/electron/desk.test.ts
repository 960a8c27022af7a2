import { EventEmitter } from 'node:events';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { expect, it, vi } from 'vitest';
import { notices } from './desk.ts';

const shown = vi.hoisted(() => [] as WeakRef<EventEmitter>[]);
vi.mock('electron', () => ({
  Notification: class extends EventEmitter {
    constructor() {
      super();
      shown.push(new WeakRef(this));
    }
    show() {}
  },
}));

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
