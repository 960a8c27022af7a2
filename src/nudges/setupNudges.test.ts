import { DESKTOP_DEFAULTS, type Settings, shiftDateKey } from '@workmosaic/shared';
import { expect, it, vi } from 'vitest';
import { JumpingClock } from '../utils/testing/jumpingClock.ts';
import { SetupNudges, type SetupNudgesNeeds } from './setupNudges.ts';

const MONDAY = '2026-03-09';

function desk(changes: Partial<Settings> = {}) {
  const settings = { ...DESKTOP_DEFAULTS, onboarding_completed: true, last_active_day: MONDAY, ...changes };
  const computer = { idleSec: 0, connected: [] as string[] };
  const clock = new JumpingClock(0);
  const showNotification = vi.fn<SetupNudgesNeeds['showNotification']>();
  const onGap = vi.fn();
  const start = () =>
    new SetupNudges({
      settingsManager: {
        getSettings: () => settings,
        update: async (update) => void Object.assign(settings, update),
      },
      powerMonitor: { getSystemIdleTime: () => computer.idleSec },
      getConnectedBrowsers: () => computer.connected,
      onNotificationClick() {},
      clock,
      showNotification,
      onGap,
    });
  let nudges = start();
  return {
    settings,
    computer,
    showNotification,
    onGap,
    restart() {
      nudges = start();
    },
    use(app: string, seconds: number, day = 0) {
      settings.last_active_day = shiftDateKey(MONDAY, day);
      nudges.onFocusChange(app);
      for (let at = 0; at < seconds; at += 5) {
        clock.set(clock.now() + 5000);
        nudges.tick();
      }
      return Object.fromEntries(nudges.getBrowserGaps().map(({ browser, gapSec }) => [browser, gapSec]));
    },
  };
}

it('counts only attended time in a browser without the extension, after the onboarding', () => {
  expect(desk({ onboarding_completed: false }).use('Firefox', 900)).toEqual({});
  const { computer, use } = desk();
  use('Mail', 60);
  use('Firefox', 30);
  computer.idleSec = 299;
  expect(Object.entries(use('Google Chrome', 60))).toEqual([
    ['Google Chrome', 60],
    ['Firefox', 30],
  ]);
  computer.idleSec = 300;
  use('Firefox', 60);
  Object.assign(computer, { idleSec: 0, connected: ['Chrome'] });
  expect(use('Google Chrome', 60)).toEqual({ Firefox: 30 });
});

it('goes on after a restart on the same day, without what was fixed', () => {
  const { computer, restart, use } = desk();
  use('Safari', 60);
  use('Firefox', 70);
  computer.connected = ['Safari'];
  use('Safari', 5);
  restart();
  expect(use('Mail', 5)).toEqual({ Firefox: 70 });
  restart();
  expect(use('Mail', 5, 1)).toEqual({});
});

it('posts one notice a day, at ten minutes', () => {
  const { onGap, showNotification, use } = desk();
  use('Firefox', 595);
  expect([onGap.mock.calls, showNotification.mock.calls]).toEqual([[], []]);
  use('Firefox', 10);
  use('Safari', 595 + 5);
  expect(onGap.mock.calls.map(([, gapSec]) => gapSec)).toEqual([600, 605, 600]);
  expect(showNotification.mock.calls).toMatchObject([
    [
      {
        title: "Workmosaic can't see your Firefox browsing",
        body: "10 minutes today weren't recorded. Install the extension to capture web activity.",
      },
    ],
  ]);
});

it('begins anew with an extension that was there and is gone', () => {
  const { computer, showNotification, use } = desk();
  for (const day of [0, 1, 2]) use('Firefox', 600, day);
  computer.connected = ['Firefox'];
  use('Firefox', 5, 3);
  computer.connected = [];
  use('Firefox', 600, 3);
  expect(showNotification).toHaveBeenCalledTimes(3);
});

it.each([{ hidden_rows: { 'browser:Firefox': true } }, { browser_gap_last_toast: { Firefox: MONDAY } }])(
  'posts nothing with %j',
  (setup_nudge_state) => {
    const { showNotification, use } = desk({ setup_nudge_state });
    use('Firefox', 900);
    expect(showNotification).not.toHaveBeenCalled();
  },
);

it('does not count a notice that could not be posted', () => {
  const { showNotification, use } = desk();
  showNotification.mockImplementationOnce(() => {
    throw new Error('No notices');
  });
  use('Firefox', 900);
  expect(showNotification).toHaveBeenCalledTimes(2);
});
