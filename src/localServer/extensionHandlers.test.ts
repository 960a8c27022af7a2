import { mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it, vi } from 'vitest';
import { eventually, startTestLink } from '../../tests/extensionLink.ts';
import { createFakePlatform } from '../platform/fake/createFakePlatform.ts';
import type { BrowserActions } from '../sensing/browserActions.ts';
import { testFolder } from '../settings/testing/testManager.ts';
import { registerExtensionHandlers } from './extensionHandlers.ts';
import type { LocalServer } from './localServer.ts';
import { registerOnboardingHandlers } from './onboardingHandlers.ts';
import { openSafariExtensionPreferences } from './safariExtension.ts';

/** The channels for extensions and onboarding, with a running local server or with no service at all. */
function channels(server?: LocalServer, now = Date.now) {
  const fake = createFakePlatform();
  const home = testFolder();
  const openInstallInBrowser = vi.fn(async () => ({ success: true, method: 'browser' as const }));
  const openUrlInBrowser = vi.fn(async (browser: string | null | undefined) => ({
    ok: true,
    method: browser ? ('browser' as const) : ('default' as const),
  }));
  const actions = { openInstallInBrowser, openUrlInBrowser } as unknown as BrowserActions;
  const addon = { getExtensionState: () => ({ found: true, enabled: false }) };
  const deps = {
    services: {
      localServer: server,
      extensionManager: undefined,
      browserActions: server && actions,
    },
    getMainWindow: () => null,
    now,
    platform: {
      app: { os: 'darwin' as const, env: {}, paths: { ...fake.platform.app.paths, home, userData: home } },
      addons: { load: () => (server ? addon : null) },
    },
  };
  registerExtensionHandlers(fake.platform.channels, deps);
  registerOnboardingHandlers(fake.platform.channels, deps);
  return { ask: fake.ask, registered: fake.channels, home, openInstallInBrowser, openUrlInBrowser };
}

it('answers something safe on every channel while there are no services', async () => {
  const { ask, registered } = channels();
  const answers = await Promise.all(registered().map(async (channel) => [channel, await ask(channel)]));
  expect(registered()).toHaveLength(15);
  expect(Object.fromEntries(answers)).toMatchObject({
    'extensions:fetch': [],
    'extensions:getConnected': [],
    'extensions:getDiskStatus': {},
    'extensions:openInstall': { success: false, error: 'No install link provided' },
    'onboarding:demo:arm': { ok: false, reason: 'no_server' },
    'onboarding:demo:disarm': { ok: false },
    'onboarding:openDemoUrl': { success: false, method: 'default', transport: 'ws' },
    'onboarding:bringForward': { success: false },
  });
});

it('gives an extension the name of the browser in which it was installed', async () => {
  const { server, connect, clock } = await startTestLink();
  const { ask, openInstallInBrowser } = channels(server, clock.now);
  for (const installLink of ['file:///etc/passwd', 'ms-msdt:/id']) {
    expect(await ask('extensions:openInstall', { browser: 'Comet', installLink })).toMatchObject({
      success: false,
    });
  }
  await ask('extensions:openInstall', { browser: 'Comet', installLink: 'https://store.example/a' });
  expect(openInstallInBrowser.mock.calls).toEqual([['Comet', 'https://store.example/a']]);
  await connect({ browser: 'Google Chrome' });
  expect(await ask('extensions:getConnected')).toMatchObject([{ browser: 'Comet' }]);
});

it('adds what the system knows of Safari to the disk status', async () => {
  const { server } = await startTestLink();
  const { ask } = channels(server);
  expect(await ask('extensions:getDiskStatus')).toEqual({ Safari: { installed: true, enabled: false } });
});

it('remembers the first install step of this computer', async () => {
  const { ask, home } = channels();
  expect(await ask('onboarding:getFirstInstallComplete')).toBe(false);
  expect(await ask('onboarding:setFirstInstallComplete', true)).toEqual({ success: true });
  expect(await ask('onboarding:getFirstInstallComplete')).toBe(true);
  const path = join(home, 'onboarding-state.json');
  expect(JSON.parse(readFileSync(path, 'utf8'))).toEqual({
    firstInstallComplete: true,
    completedAt: expect.any(Number),
  });
  const blocked = channels();
  mkdirSync(join(blocked.home, 'onboarding-state.json'));
  expect(await blocked.ask('onboarding:setFirstInstallComplete', true)).toMatchObject({ success: false });
});

describe('the live demo', () => {
  it('arms every extension, shows their blocks to onboarding and ends by itself', async () => {
    const link = await startTestLink();
    const { server, connect, clock, window, pushes } = link;
    const { ask } = channels(server);
    const demo = { patterns: ['News'], beat: 1 };
    expect(await ask('onboarding:demo:arm', demo)).toEqual({ ok: false });

    const [chrome, safari] = [await connect(), await connect({ transport: 'polling' })];
    const armed = [chrome.next('demo:arm'), safari.next('demo:arm')];
    expect(await ask('onboarding:demo:arm', demo)).toEqual({ ok: true });
    await safari.poll();
    expect((await Promise.all(armed)).map(({ payload }) => payload)).toEqual([demo, demo]);

    await safari.block('https://news.example.com', 'News');
    await clock.advanceTo(clock.now() + 2000);
    expect(window.isVisible()).toBe(false);
    await chrome.block('https://news.example.com', 'News');
    await eventually(() => expect(pushes('onboarding:blockFired')).toHaveLength(2));
    expect(pushes('onboarding:blockFired')).toMatchObject([
      { reason: 'News', transport: 'http' },
      { reason: 'News', transport: 'ws' },
    ]);
    await clock.advanceTo(clock.now() + 2000);
    expect(window.isVisible()).toBe(true);

    await clock.advanceTo(clock.now() + 60_000);
    await safari.block('https://news.example.com', 'News');
    expect(pushes('onboarding:blockFired')).toHaveLength(2);
    const disarmed = chrome.next('demo:disarm');
    expect(await ask('onboarding:demo:disarm', { closeTab: true })).toEqual({ ok: true });
    expect((await disarmed).payload).toEqual({ closeTab: true });
  });

  it.each([
    ['disarmDemo', true],
    ['stop', false],
  ] as const)('raises the window for a block that came just before %s: %s', async (end, isRaised) => {
    const { server, connect, clock, window, pushes } = await startTestLink();
    const chrome = await connect();
    server.armDemo();
    await chrome.block('https://news.example.com');
    await eventually(() => expect(pushes('onboarding:blockFired')).toHaveLength(1));
    await server[end]();
    await clock.advanceTo(clock.now() + 2000);
    expect(window.isVisible()).toBe(isRaised);
  });

  it('opens its page where an extension will block it', async () => {
    const { server, connect } = await startTestLink();
    const { ask, openUrlInBrowser } = channels(server);
    const open = (url = 'https://news.example.com') => ask('onboarding:openDemoUrl', url);
    expect(await open()).toEqual({ success: true, method: 'default', transport: 'ws' });
    await connect({ transport: 'polling' });
    expect(await open()).toEqual({ success: true, method: 'browser', transport: 'http' });
    await connect({ browser: 'Firefox' });
    expect(await open()).toEqual({ success: true, method: 'browser', transport: 'ws' });
    openUrlInBrowser.mockClear();
    expect(await open('javascript:alert(1)')).toMatchObject({ success: false });
    expect(openUrlInBrowser).not.toHaveBeenCalled();
  });
});

it('tries three times to open the preferences of Safari', async () => {
  const errors = ['first', 'second', 'third'];
  const showExtensionPreferences = vi.fn(() => ({ success: false, error: errors.shift() }));
  const waits: number[] = [];
  const timers = {
    after: (delayMs: number, run: () => void) => {
      waits.push(delayMs);
      run();
      return () => {};
    },
    every: () => () => {},
  };
  const open = (os: 'darwin' | 'linux', addon: object | null) =>
    openSafariExtensionPreferences({ os, addons: { load: () => addon }, timers });
  const helper = { showExtensionPreferences };
  expect(await open('darwin', helper)).toEqual({ success: false, method: 'fallback', error: 'third' });
  expect(waits).toEqual([500, 500]);
  expect(await open('darwin', { showExtensionPreferences: () => ({ success: true }) })).toEqual({
    success: true,
    method: 'safari-preferences',
  });
  expect(await open('darwin', null)).toMatchObject({ success: false });
  expect(await open('linux', helper)).toEqual({
    success: false,
    error: 'Safari is only available on macOS',
  });
});
