import { ONE_MINUTE_MS } from '@workmosaic/shared';
import { describe, expect, it, vi } from 'vitest';
import { createFakePlatform } from '../platform/fake/createFakePlatform.ts';
import type { FakeWindow } from '../platform/fake/fakeWindow.ts';
import { JumpingClock } from '../utils/testing/jumpingClock.ts';
import { ExtensionManager } from './extensionManager.ts';

const row = (name: string) => ({
  id: name,
  name,
  install_link: `https://store/${name}`,
  supports_profiles: true,
});

/** A manager whose catalogue has these browsers, with what it pushed to the window and asked of the local server. */
async function aManager(...browsers: string[]) {
  const clock = new JumpingClock(Date.parse('2026-03-10T09:00:00Z'));
  const answer = { data: browsers.map(row) as unknown, error: null as { message: string } | null };
  const getBackend = () => ({ from: () => ({ select: async () => answer }) });
  const manager = new ExtensionManager({ clock, getBackend });
  const requestWindowClaim = vi.fn(async () => true);
  const { platform } = createFakePlatform();
  const window = platform.windows.create({ role: 'main', title: '', show: false }) as FakeWindow;
  manager.setMainWindow(window);
  manager.setLocalServer({ requestWindowClaim });
  await manager.fetchExtensions();
  return { manager, clock, answer, window, requestWindowClaim };
}

it('announces a browser once, and asks whose window it is at every focus', async () => {
  const { manager, clock, window, requestWindowClaim } = await aManager('Google Chrome', 'Opera');
  expect(
    ['Obsidian', 'chrome', 'Google Chrome', 'Opera GX', 'Firefox'].map((app) =>
      manager.checkAppForBrowser(app, 'Page'),
    ),
  ).toEqual([null, 'Google Chrome', null, 'Opera', null]);
  expect(window.pushes).toEqual([
    ['browser-detected', 'Google Chrome'],
    ['browser-detected', 'Opera'],
  ]);
  // Extensions that were just installed get a moment to connect first.
  expect(requestWindowClaim.mock.calls).toEqual([['Google Chrome', 'Page']]);
  await clock.advanceTo(clock.now() + 5000);
  expect(requestWindowClaim.mock.calls.slice(1)).toEqual([
    ['Google Chrome', 'Page'],
    ['Opera', 'Page'],
  ]);
});

it('keeps the last catalogue while the backend is away', async () => {
  const { manager, answer } = await aManager('Firefox');
  answer.error = { message: 'away' };
  expect(await manager.fetchExtensions()).toEqual([row('Firefox')]);
  Object.assign(answer, { error: null, data: { message: 'Maintenance' } });
  expect(await manager.fetchExtensions()).toEqual([row('Firefox')]);
  Object.assign(answer, { error: null, data: [] });
  expect(await manager.fetchExtensions()).toEqual([]);
  expect(manager.checkAppForBrowser('Firefox')).toBeNull();
});

describe('enforcement', () => {
  const settingsWith = (settings: object) => ({ getSettings: () => settings as never });

  it('looks at every browser again for as long as the settings want it', async () => {
    const { manager, clock, requestWindowClaim } = await aManager('Firefox');
    manager.setLocalServer(null);
    manager.checkAppForBrowser('Firefox');
    manager.setLocalServer({ requestWindowClaim });
    manager.startEnforcement(settingsWith({ extension_enforcement_enabled: true }));
    await clock.advanceTo(clock.now() + 11 * ONE_MINUTE_MS);
    expect(requestWindowClaim.mock.calls).toEqual([
      ['Firefox', ''],
      ['Firefox', ''],
    ]);
    manager.startEnforcement(settingsWith({ extension_enforcement_enabled: false }));
    await clock.advanceTo(clock.now() + 11 * ONE_MINUTE_MS);
    expect(requestWindowClaim).toHaveBeenCalledTimes(2);
  });

  it('bothers the person once in a while, and never before the end of onboarding', async () => {
    const { manager, clock } = await aManager();
    const wanted = { extension_enforcement_enabled: true, extension_enforcement_cooldown_minutes: 2 };
    expect(manager.shouldEscalateEnforcement(settingsWith(wanted))).toBe(false);
    const settings = settingsWith({ ...wanted, onboarding_completed: true });
    const answers = [
      manager.shouldEscalateEnforcement(settings),
      manager.shouldEscalateEnforcement(settings),
    ];
    await clock.advanceTo(clock.now() + 2 * ONE_MINUTE_MS);
    expect([...answers, manager.shouldEscalateEnforcement(settings)]).toEqual([true, false, true]);
  });
});
