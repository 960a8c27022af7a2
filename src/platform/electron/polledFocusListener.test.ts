import { expect, it } from 'vitest';
import { createFocusSensor } from '../../sensing/index.ts';
import { JumpingClock } from '../../utils/testing/jumpingClock.ts';
import { PolledFocusListener } from './polledFocusListener.ts';

it('tells the focus sensor of each application that comes to the front, also after a failed look', async () => {
  const clock = new JumpingClock(0);
  const inFront = ['Mail', 'Mail', null, 'Xcode', 'Notes'];
  const listener = new PolledFocusListener(async () => {
    const name = inFront.shift();
    if (!name) throw new Error('timed out');
    return { owner: { name, processId: name.charCodeAt(0), path: `/Applications/${name}.app` } };
  }, clock);
  const sensor = createFocusSensor({
    os: 'darwin',
    addons: { load: () => listener },
    activeWindowSync: () => null,
    appIconPathMap: new Map(),
  });
  const told: string[] = [];
  const stop = sensor.initFocusChangeListener(({ appName }) => void told.push(appName));
  await clock.advanceTo(3000);
  expect(sensor.getFrontmostAppInfo()).toMatchObject({ appName: 'Xcode' });
  stop();
  await clock.advanceTo(9000);
  expect(told).toEqual(['Mail', 'Xcode']);
});
