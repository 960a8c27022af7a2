import { ONE_MINUTE_MS } from '@workmosaic/shared';
import { expect, it } from 'vitest';
import type { SetupItem } from '../bridge/channels/support.ts';
import { JumpingClock } from '../utils/testing/jumpingClock.ts';
import { SetupWindowController, type SetupWindowNeeds } from './setupWindowController.ts';

const ACCESSIBILITY = { kind: 'accessibility' };
const FIREFOX = { kind: 'browser', browser: 'Firefox', gapSec: 900 };

function desk(needs: Partial<SetupWindowNeeds> = {}) {
  const clock = new JumpingClock(0);
  const computer = {
    granted: false,
    visible: true,
    canShow: true,
    connected: [] as string[],
    shown: [] as SetupItem[],
  };
  const controller = new SetupWindowController({
    clock,
    isMember: () => true,
    isOnboardingComplete: () => true,
    isMac: true,
    hasAccessibility: () => computer.granted,
    getGaps: () => [
      { browser: 'Firefox', gapSec: 900 },
      { browser: 'Safari', gapSec: 599 },
    ],
    getConnected: () => computer.connected,
    isWindowVisible: () => computer.visible,
    show(shown) {
      if (computer.canShow) computer.shown = shown;
      return computer.canShow;
    },
    update: (shown) => Object.assign(computer, { shown }),
    ...needs,
  });
  controller.start();
  const shownAfter = async (minutes: number) => {
    await clock.advanceTo(clock.now() + minutes * ONE_MINUTE_MS);
    return computer.shown;
  };
  return { controller, computer, shownAfter };
}

it.each([{ isMember: () => false }, { isOnboardingComplete: () => false }])(
  'stays down unless %o',
  async (needs) => {
    const { controller, shownAfter } = desk(needs);
    controller.onGap('Firefox', 900);
    expect(await shownAfter(1)).toEqual([]);
  },
);

it('comes up by itself for Accessibility, and goes as things are fixed', async () => {
  const { controller, computer, shownAfter } = desk();
  computer.canShow = false;
  expect([await shownAfter(0.25), controller.getItems()]).toEqual([[], []]);
  computer.canShow = true;
  expect(await shownAfter(0.25)).toEqual([ACCESSIBILITY, FIREFOX]);
  computer.granted = true;
  expect([await shownAfter(0.25), controller.getItems()]).toEqual([[FIREFOX], [FIREFOX]]);
  computer.connected = ['firefox'];
  expect([await shownAfter(0.25), controller.isOpen()]).toEqual([[], false]);
});

it('goes with the member whom it asked', async () => {
  let isMember = true;
  const { controller, computer, shownAfter } = desk({ isMember: () => isMember });
  expect(await shownAfter(0.25)).toHaveLength(2);
  isMember = false;
  controller.refresh();
  expect([computer.shown, controller.isOpen()]).toEqual([[], false]);
});

it('comes up for a browser only while that is in use', async () => {
  const { controller, shownAfter } = desk({ isMac: false });
  expect(await shownAfter(1)).toEqual([]);
  controller.onGap('Firefox', 900);
  expect(await shownAfter(0)).toEqual([FIREFOX]);
});

it.each([
  ['dismiss', 30],
  ['actionTaken', 5],
  ['hide', 30.25],
] as const)('after %s stays away for %d minutes', async (answer, minutes) => {
  const { controller, computer, shownAfter } = desk();
  await shownAfter(0.25);
  if (answer === 'hide') computer.visible = false;
  else controller[answer]();
  await shownAfter(minutes - 0.25);
  controller.onGap('Firefox', 900);
  expect(await shownAfter(0)).toEqual([]);
  expect(await shownAfter(0.25)).toHaveLength(2);
});
