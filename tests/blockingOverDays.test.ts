import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ONE_MINUTE_MS } from '@workmosaic/shared';
import { expect, it, onTestFinished, vi } from 'vitest';
import { startBackend } from '../backend/server.ts';
import { DayPlayer } from '../days/player/dayPlayer.ts';
import { removeFolder } from '../scripts/tools/removeFolder.ts';
import type { Verdict } from '../src/bridge/channels/blocking.ts';

/** The whole program, which can be started anew, two minutes before a midnight. */
async function aLateEvening(platform: 'darwin' | 'win32') {
  const folder = mkdtempSync(join(tmpdir(), 'blocking-'));
  onTestFinished(() => removeFolder(folder));
  const start = Date.parse('2026-03-10T23:48:00+01:00');
  let now = () => start;
  const backend = await startBackend({ port: 0, dataFolder: join(folder, 'backend'), now: () => now() });
  onTestFinished(() => backend.stop());
  const settings = { static_block_list: ['chess'], notifications_permission_confirmed: true, daily_quota: 2 };
  const player = new DayPlayer(
    { platform, timezone: 'Europe/Berlin', start, settings },
    { backend, folder: join(folder, 'user') },
  );
  now = player.clock.now;
  await player.begin();
  onTestFinished(() => player.quit());
  await player.ask('settings:markOnboardingCompleted', {});
  const live = (minutes: number) => player.passUntil(now() + minutes * ONE_MINUTE_MS);
  await live(10);
  return {
    player,
    live,
    restart: () => player.happen({ restart: true }).then(() => live(0.1)),
    /** Answers whether it is still there ten seconds later. */
    async open(app: string) {
      await player.happen({ focus: { app } });
      await live(1 / 6);
      return player.desktop.applications.has(app);
    },
  };
}

it.each(['darwin', 'win32'] as const)(
  'ends on %s what the list of a new person names, and nothing that resembles it or is allowed',
  async (os) => {
    const { player, live, open } = await aLateEvening(os);
    player.desktop.grant('accessibility', false);
    const browser = os === 'darwin' ? 'Safari' : 'chrome';
    for (const entry of ['X', 'Word', browser, 'explorer', 'Notes'])
      await player.ask('settings:addToStaticBlockList', entry);
    await player.ask('settings:addToNoScanList', 'Notes');
    const named = ['Chess', 'Battle Chess', 'x', 'Microsoft Word'];
    const others = ['Chessmaster', 'Xcode', 'Excel', 'Dropbox', '1Password', browser, 'explorer', 'Notes'];
    const left = [];
    for (const app of [...named, ...others]) if (await open(app)) left.push(app);
    expect(left).toEqual(others);

    for (const app of [browser, 'explorer', 'Notes', 'Chess']) {
      await player.ask('blocker:takeBreak', 1);
      expect(await open(app)).toBe(true);
      await live(1);
      expect([app, player.desktop.applications.has(app)]).toEqual([app, app !== 'Chess']);
    }
    await player.ask('settings:setSchedule', { startTime: 0, endTime: 1, days: ['Mon'] });
    expect(await open('Chess')).toBe(true);
  },
);

it.each(['darwin', 'win32'] as const)(
  'judges on %s by the name alone in a pause, and always what is excluded from tracking',
  async (os) => {
    const { player, live } = await aLateEvening(os);
    const { fetch } = globalThis;
    const asked: unknown[] = [];
    vi.spyOn(globalThis, 'fetch').mockImplementation(async (address, init) => {
      if (String(address).endsWith('/classify-app-text')) asked.push(JSON.parse(String(init?.body)));
      return fetch(address, init);
    });
    await player.ask('classifier:setLevel', 'app_name_title');
    await player.ask('settings:update', { tracking_excluded_apps: ['Diary'] });
    const look = async (app: string, title: string) => {
      await player.happen({ focus: { app, title } });
      await live(0.2);
    };
    await look('Diary', 'Dear diary');
    await look('Preview', 'Offer.pdf');
    await player.ask('tracking:pause', '15m');
    await look('Diary', 'Dear diary');
    await look('Preview', 'Payslip.pdf');
    await look('Minecraft', 'My own world');
    expect(asked).toEqual([
      { appName: 'Diary', windowTitle: '' },
      { appName: 'Preview', windowTitle: 'Offer.pdf' },
      { appName: 'Preview', windowTitle: '' },
      { appName: 'Minecraft', windowTitle: '' },
    ]);
    expect(player.program!.computer.windows.map(({ role }) => role)).toContain('blocker');
  },
);

it('allows an application just this once also over a locked screen, and until a break before a restart ends', async () => {
  const { player, live, restart, open } = await aLateEvening('darwin');
  const isCovered = () =>
    player.program!.computer.windows.some((window) => window.role === 'blocker' && !window.isDestroyed());
  await player.ask('classifier:setLevel', 'app_name');
  await open('Steam');
  expect(isCovered()).toBe(true);
  await player.ask('blocker:allowAppTemporarily', 'Steam');
  await player.happen({ lock: true });
  await live(1);
  await player.happen({ lock: false });
  await live(1);
  expect(isCovered()).toBe(false);

  await player.ask('blocker:takeBreak', 30);
  await restart();
  await open('Steam');
  expect(isCovered()).toBe(false);
  const extension = await player.program!.extensionOf('Google Chrome');
  await extension.updateSettings({ current_break: null });
  const isBreakOver = async () =>
    expect(await player.ask('break:getStatus')).toMatchObject({ isOnBreak: false });
  await vi.waitFor(isBreakOver, 60_000);
  await live(0.2);
  expect(isCovered()).toBe(true);
});

it.each(['darwin', 'win32'] as const)(
  'reminds on %s once each time that an application comes to the front',
  async (os) => {
    const { player, live } = await aLateEvening(os);
    await player.ask('settings:update', { blocker_mode: 'friendly' });
    await player.ask('classifier:setLevel', 'app_name_title');
    const reminders = () => player.notices.filter(({ title }) => title.startsWith('Distraction Detected'));
    for (let minute = 0; minute < 30; minute++) {
      await player.happen({ focus: { app: 'Steam', title: `${minute} friends online` } });
      await live(0.5);
      if (os === 'win32') {
        await player.happen({ focus: { app: 'steamwebhelper', title: 'Store' } });
        // The person dismisses the reminder.
        await live(0.1);
        await player.happen({ focus: { app: 'ShellExperienceHost', title: 'New notification' } });
      }
      await live(0.5);
    }
    expect(reminders()).toHaveLength(1);
    await player.happen({ focus: { app: 'Figma' } });
    await live(0.2);
    await player.happen({ focus: { app: 'Steam' } });
    await live(0.2);
    expect(reminders()).toHaveLength(2);

    const blockers = () => player.program!.computer.windows.filter(({ role }) => role === 'blocker');
    await player.ask('settings:setSchedule', { startTime: 0, endTime: 1, days: ['Mon'] });
    await player.happen({ notice: reminders()[1].title });
    expect(blockers()).toEqual([]);
    await player.ask('settings:setSchedule', null);
    await player.happen({ account: 'ben@example.com' });
    await player.ask('settings:markOnboardingCompleted', {});
    await player.happen({ notice: reminders()[1].title });
    expect(blockers()).toEqual([]);
    await player.happen({ account: 'ada@example.com' });
    player.desktop.quit('Steam');
    await player.happen({ notice: reminders()[1].title });
    await live(0.01);
    expect(blockers().filter((window) => !window.isDestroyed())).toEqual([]);
  },
);

it.each(['darwin', 'win32'] as const)(
  'leaves a question about unsaved work on %s to the person, and covers what stays',
  async (os) => {
    const { player, live, open } = await aLateEvening(os);
    const { desktop } = player;
    await player.ask('classifier:setLevel', 'app_name');
    const blocker = () => {
      const window = player.program!.computer.windows.at(-1)!;
      return window.role === 'blocker' && !window.isDestroyed() ? window : null;
    };
    desktop.place({ name: 'Steam', hasUnsavedWork: true });
    await open('Steam');
    blocker()!.finishLoading();
    const { processId, appName } = blocker()!.pushes.at(-1)![1] as Verdict;
    const isAsked = player.program!.ask('blocker:killApp', processId, appName);
    await live(4);
    expect([blocker(), desktop.front?.title]).toEqual([null, 'Save changes?']);
    desktop.place({ name: 'Steam', title: 'Steam' });
    expect(await isAsked).toBe(true);
    await live(2);
    expect(blocker()).not.toBeNull();

    desktop.quit('Steam');
    await live(0.1);
    expect(blocker()).toBeNull();
  },
);

it.each(['darwin', 'win32'] as const)(
  'covers on %s the document that it was about, and no other',
  async (os) => {
    const { player, live } = await aLateEvening(os);
    await player.ask('classifier:setLevel', 'app_name_title');
    await player.ask('settings:update', { subjective_block_list: ['Football scores'] });
    const covered = [];
    for (const title of ['Football scores.pdf', 'Contract.pdf', 'Football scores.pdf']) {
      await player.happen({ focus: { app: 'Preview', title } });
      await live(0.2);
      covered.push(await player.ask('blocker:close'));
      await player.happen({ focus: { app: 'Figma' } });
      await live(0.2);
    }
    expect(covered).toEqual([true, false, true]);
  },
);

it('says once of an application that Windows lets nobody end, and not that it was not opened', async () => {
  const { player, open } = await aLateEvening('win32');
  player.desktop.place({ name: 'Chess', isElevated: true });
  for (const app of ['Chess', 'Figma', 'Chess']) await open(app);
  expect(player.notices.map(({ title }) => title)).toEqual(['Chess is still open']);
});

it('blocks on Windows once an opening what closes to the tray, starts itself anew or asks first', async () => {
  const { player, live, open } = await aLateEvening('win32');
  const { desktop, notices } = player;
  const listed = ['Steam', 'League of Legends', 'Discord', 'Spotify', 'Microsoft Teams', 'Word'];
  for (const name of listed) await player.ask('settings:addToStaticBlockList', name);
  const opened = ['steamwebhelper', 'LeagueClientUx', 'Discord', 'Spotify', 'ms-teams', 'WINWORD'];
  desktop.place({ name: 'WINWORD', hasUnsavedWork: true });
  for (const name of opened) await open(name);
  // The person looks at Word's question now and then.
  for (const name of ['Figma', 'WINWORD', 'Figma', 'WINWORD']) await open(name);
  expect(await player.ask('blocks:getStatus')).toMatchObject({ today_blocked_count: listed.length });
  await live(1);
  expect(opened.filter((name) => desktop.applications.has(name))).toEqual(['WINWORD']);
  expect([desktop.front?.title, desktop.lostWork]).toEqual(['Save changes?', []]);
  const told = listed.map((name) => `${name} is in your blocklist!`);
  expect(notices.map(({ body }) => body).sort()).toEqual(told.sort());
  desktop.quit('WINWORD');
  expect([await open('WINWORD'), notices.length]).toEqual([false, listed.length + 1]);
});

it.each(['darwin', 'win32'] as const)(
  'ends on %s what is opened again with nothing else on the screen',
  async (os) => {
    const { player, open } = await aLateEvening(os);
    for (const name of player.desktop.applications.keys()) player.desktop.quit(name);
    expect([await open('Chess'), await open('Chess')]).toEqual([false, false]);
    // Windows has one process for the windows of every packaged application.
    await player.ask('settings:addToStaticBlockList', 'Solitaire');
    expect(await open('Solitaire')).toBe(false);
    await open('StartMenuExperienceHost');
    player.desktop.quit('StartMenuExperienceHost');
    expect(await open('Solitaire')).toBe(false);
  },
);

it('keeps the count of a block that an extension reports right after a sign-up', async () => {
  const { player, live } = await aLateEvening('darwin');
  await live(4);
  await player.program!.extensionOf('Google Chrome');
  await player.happen({ account: 'ben@example.com' });
  await player.happen({ blocked: 'https://games.example/' });
  await live(6);
  expect(await player.ask('blocks:getStatus')).toMatchObject({ today_blocked_count: 1 });
});

it('keeps a streak void that was given up without a network, and counts on from there', async () => {
  const { player, live, restart } = await aLateEvening('darwin');
  const status = () => player.ask('blocks:getStatus');
  await live(5);
  expect(await status()).toMatchObject({ streak: 1 });

  await player.happen({ backend: false });
  vi.spyOn(player.program!.computer.platform.app, 'quit').mockImplementation(() => undefined);
  await player.ask('app:quitAndVoidStreak');
  await player.happen({ backend: true });
  await restart();
  expect(await status()).toMatchObject({ streak: 0 });

  await player.ask('settings:update', { streak: 3 });
  await restart();
  expect(await status()).toMatchObject({ streak: 3 });
});

it.each(['darwin', 'win32'] as const)(
  'keeps allowance, streak and break over midnight and restarts on %s',
  async (os) => {
    const { player, live, restart, open } = await aLateEvening(os);
    const status = () => player.ask('blocks:getStatus');

    await player.ask('classifier:setLevel', 'app_name');
    await player.happen({ backend: false });
    expect([await open('Steam'), await open('Chess')]).toEqual([true, false]);
    expect(player.program?.computer.windows.map(({ role }) => role)).toEqual(['main']);
    player.desktop.quit('Steam');
    await player.happen({ backend: true });
    expect(await open('Chess')).toBe(false);
    await player.ask('blocks:useBlock');
    await restart();
    expect(await status()).toMatchObject({ blocks_left: 1, streak: 0, today_blocked_count: 2 });

    await player.ask('blocker:takeBreak', 5);
    await restart();
    expect(await open('Chess')).toBe(true);
    await live(3);
    expect(await status()).toMatchObject({ blocks_left: 2, streak: 1, today_blocked_count: 0 });
    expect(player.desktop.applications.has('Chess')).toBe(true);
    await live(2);
    expect(player.desktop.applications.has('Chess')).toBe(false);
    expect(player.notices.slice(-2).map(({ title }) => title)).toEqual([
      'Your 5m break is over!',
      'Not opened',
    ]);

    const spent = [];
    for (const _ of [1, 2, 3]) spent.push(await player.ask('blocks:useBlock'));
    expect(spent).toMatchObject([{ success: true }, { success: true }, { success: false, blocks_left: 0 }]);
    await restart();
    expect(await status()).toMatchObject({ blocks_left: 0, streak: 1, today_blocked_count: 1 });

    vi.spyOn(player.program!.computer.platform.app, 'quit').mockImplementation(() => undefined);
    await player.ask('app:quitAndVoidStreak');
    expect(player.program!.computer.platform.app.quit).toHaveBeenCalled();
    await restart();
    expect(await status()).toMatchObject({ streak: 0 });
  },
);
