import type { Settings } from '@workmosaic/shared';
import { expect, it, vi } from 'vitest';
import { createFakePlatform } from '../platform/fake/createFakePlatform.ts';
import { excludableApps, registerSettingsHandlers, type SettingsHandlerDeps } from './settingsHandlers.ts';
import { runningManager } from './testing/testManager.ts';

/** The settings' channels over a running manager, or over none. */
async function channels(others: Partial<SettingsHandlerDeps['services']> = {}) {
  const running = await runningManager();
  const { manager, services, window, reached } = running;
  const { platform, channels: registered, ask: request } = createFakePlatform();
  const app = { version: '1.2.0', relaunch: vi.fn(), exit: vi.fn() };
  const noteOnboardingCompleted = vi.fn();
  const deps: SettingsHandlerDeps = {
    services: {
      settingsManager: manager,
      localServer: services.localServer,
      extensionManager: undefined,
      installedApps: undefined,
      appIcons: undefined,
      telemetry: { noteOnboardingCompleted },
      ...others,
    },
    getMainWindow: () => window,
    app,
    notesVersion: '1.2.0',
  };
  registerSettingsHandlers(platform.channels, deps);
  const ask = async (channel: string, ...args: unknown[]) => {
    reached.length = 0;
    return request(channel, ...args);
  };
  return { ...running, registered, app, noteOnboardingCompleted, ask };
}

it('answers something safe on every channel while there is no manager', async () => {
  const { registered, ask } = await channels({ settingsManager: undefined });
  const answers: Record<string, unknown> = {};
  const argumentOf = (channel: string) =>
    /:(add|remove)/.test(channel) ? 'Chess' : /:update/.test(channel) ? {} : null;
  for (const channel of registered()) answers[channel] = await ask(channel, argumentOf(channel));
  const channelsAnswering = (value: unknown) =>
    Object.keys(answers).filter((channel) => JSON.stringify(answers[channel]) === JSON.stringify(value));

  expect(registered()).toHaveLength(30);
  expect(channelsAnswering(null)).toEqual([
    'settings:get',
    'settings:update',
    'settings:setSchedule',
    'settings:getOnboardingData',
  ]);
  expect(channelsAnswering([])).toHaveLength(10);
  expect(channelsAnswering({ success: true })).toEqual(['whatsNew:markSeen', 'productTour:markSeen']);
  expect(answers['whatsNew:shouldShow']).toEqual({ show: false, version: '1.2.0' });
});

it('changes settings for a page, and nothing during an account switch', async () => {
  const startEnforcement = vi.fn();
  const { ask, manager, reached } = await channels({ extensionManager: { startEnforcement } });
  expect(await ask('settings:update', { theme: 'light' })).toMatchObject({ theme: 'light' });
  expect(reached.slice(0, 2)).toEqual([
    ['window', { theme: 'light' }],
    ['extensions', null, { theme: 'light' }],
  ]);
  expect(startEnforcement).not.toHaveBeenCalled();
  await ask('settings:update', { extension_enforcement_enabled: true });
  expect(startEnforcement).toHaveBeenCalledWith(manager);
  await expect(ask('settings:update')).rejects.toThrow();

  manager.getCommandRouter().beginTransition();
  expect(await ask('settings:isTransitionPending')).toBe(true);
  expect(await ask('settings:update', { theme: 'dark' })).toMatchObject({ theme: 'light' });
  // The page takes the answer for what holds, so it is told to read the settings again.
  expect(await ask('settings:toggleSchedule')).toBe(false);
  expect([manager.settings.schedule_enabled, reached]).toEqual([
    true,
    [['extensions'], ['settings-changed', undefined]],
  ]);
});

it.each<[string, unknown, unknown, unknown]>([
  ['settings:addToStaticBlockList', 'Chess', true, { static_block_list: ['chess'] }],
  ['settings:addToWebsiteAllowlist', 'a.com', ['a.com'], { website_allowlist: ['a.com'] }],
  [
    'settings:setSchedule',
    { startTime: 1, endTime: 2, days: ['Mon'], extra: 1 },
    { startTime: 1, endTime: 2, days: ['Mon'] },
    { schedule: { startTime: 1, endTime: 2, days: ['Mon'] } },
  ],
  ['settings:toggleSchedule', undefined, false, undefined],
])('%s tells page and extensions what became of the whole key', async (channel, item, answer, pushed) => {
  const { ask, reached, extensions } = await channels();
  expect(await ask(channel, item)).toEqual(answer);
  const afterRoutedWrite = () =>
    reached.filter(
      ([name, ...args]) => name === 'settings-changed' || (name === 'extensions' && !args.length),
    );
  expect(afterRoutedWrite()).toEqual([['extensions'], ['settings-changed', pushed]]);

  extensions.size = 0;
  await ask(channel, item);
  expect(afterRoutedWrite().filter(([name]) => name === 'extensions')).toEqual([]);
});

it('says nothing about a list that stays as it is', async () => {
  const { ask, reached } = await channels();
  await ask('settings:addToStaticBlockList', 'chess');
  expect([await ask('settings:addToStaticBlockList', 'chess'), reached]).toEqual([false, []]);
  await expect(ask('settings:addToStaticBlockList', 5)).rejects.toThrow();
});

it('ends onboarding, and starts over with a restart', async () => {
  const { ask, app, noteOnboardingCompleted, reached, stored } = await channels();
  await ask('settings:markOnboardingCompleted', { role: 'designer' });
  const changes = { onboarding_completed: true, onboarding_data: { role: 'designer' } } as Partial<Settings>;
  expect(reached).toContainEqual(['settings-changed', changes]);
  expect(noteOnboardingCompleted).toHaveBeenCalledOnce();
  const isShown = async () => [await ask('whatsNew:shouldShow'), await ask('productTour:shouldShow')];
  expect(await isShown()).toEqual([{ show: true, version: '1.2.0' }, true]);
  for (const seen of ['whatsNew:markSeen', 'productTour:markSeen']) await ask(seen);
  expect(await isShown()).toEqual([{ show: false, version: '1.2.0' }, false]);

  await ask('settings:resetOnboarding');
  expect(stored()).toMatchObject({ onboarding_completed: false, onboarding_data: null });
  expect(app.relaunch).toHaveBeenCalledBefore(app.exit);
  expect(app.exit).toHaveBeenCalledWith(0);
});

it('offers every application once for exclusion, those seen first and no browser', async () => {
  const installed = ['Zoom', 'slack', 'Firefox', 'Figma'].map((name) => ({ name, isSuggested: true }));
  expect(excludableApps(['Slack', 'Google Chrome', 'SLACK', 'Code'], installed)).toEqual([
    { name: 'Code', isSuggested: true },
    { name: 'Slack', isSuggested: true },
    { name: 'Zoom', isSuggested: false },
    { name: 'Figma', isSuggested: false },
  ]);
  const getInstalledApplications = () => Promise.reject(new Error('no inventory'));
  const { ask } = await channels({
    installedApps: { getInstalledApplications },
    appIcons: { recordedNames: () => ['Code'] },
  });
  expect(await ask('settings:getInstalledApps')).toEqual([]);
  expect(await ask('settings:getExcludableApps')).toEqual([{ name: 'Code', isSuggested: true }]);
});
