import { existsSync, mkdirSync, readFileSync, rmdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { hostTimezone, type Settings } from '@workmosaic/shared';
import { describe, expect, it, vi } from 'vitest';
import { isPrivate } from '../utils/testing/isPrivate.ts';
import { JumpingClock } from '../utils/testing/jumpingClock.ts';
import type { DesktopSettingsManager } from './desktopSettingsManager.ts';
import { DEFAULT_NO_SCAN_LIST } from './noScanList.ts';
import {
  markOnboardingCompleted,
  reconcileStamps,
  resetOnboarding,
  shouldShowWhatsNew,
} from './shownOnce.ts';
import { runningManager, testFolder, testManager } from './testing/testManager.ts';

const START = Date.parse('2026-03-10T08:00:00Z');

/** A manager that found this in its settings file. */
async function loaded(content: object | string) {
  const test = testManager();
  writeFileSync(test.path, typeof content === 'string' ? content : JSON.stringify(content));
  await test.manager.initialize();
  return test;
}

describe('at its first start', () => {
  it('writes a whole file that only its owner reads', async () => {
    const { manager, path, stored } = testManager();
    await manager.initialize();
    expect(stored()).toEqual(manager.getSettings());
    expect(stored()).toMatchObject({ no_scan_defaults_version: 1, no_scan_list: DEFAULT_NO_SCAN_LIST });
    expect(stored().no_scan_list).toHaveLength(51);
    expect(new Set(stored().unlock_phrases).size).toBeGreaterThanOrEqual(4);
    expect(isPrivate(path)).toBe(true);
  });

  it('takes the first folder that can be written to', () => {
    const folder = testFolder();
    const file = join(folder, 'a-file');
    writeFileSync(file, '');
    const asked = { folder, app: { argv: ['--data-path=/ignored'], paths: pathsIn(folder) } };
    const folderFor = (env: Record<string, string>, argv = asked.app.argv) =>
      folderOf(testManager({ ...asked, app: { ...asked.app, argv, env } }));

    expect(folderFor({ WORKMOSAIC_DATA_PATH: join(folder, 'asked') })).toBe('asked');
    expect(folderFor({}, ['--other', `--data-path=${join(folder, 'a=b')}`])).toBe('a=b');
    expect(folderFor({ WORKMOSAIC_DATA_PATH: join(file, 'below') })).toBe('user-data');
    const none = { folder: file, cwd: file };
    expect(() => testManager(none)).toThrow('Cannot find writable directory for settings storage');
  });

  it.runIf(existsSync('/dev/full'))('stays with its folder while the disk is full', () => {
    const folder = testFolder();
    const { userData } = pathsIn(folder);
    mkdirSync(userData);
    symlinkSync('/dev/full', join(userData, '.write-test'));
    const app = { argv: [], env: {}, paths: pathsIn(folder) };
    expect(folderOf(testManager({ folder, app }))).toBe('user-data');
  });
});

it('stays with a folder that has settings and takes no writes for a while', async () => {
  const clock = new JumpingClock(START);
  const folder = testFolder();
  const { userData } = pathsIn(folder);
  const path = join(userData, 'workmosaic-settings.json');
  // Folders in the place of files that are to be written.
  for (const name of ['.write-test', 'workmosaic-settings.json.tmp'])
    mkdirSync(join(userData, name), { recursive: true });
  writeFileSync(path, '{ "tracking_excluded_apps": ["Bank"] }');
  const app = { argv: [], env: {}, paths: pathsIn(folder) };
  const { manager } = testManager({ folder, app, timers: clock });
  await manager.initialize();
  expect(manager.getSettings().tracking_excluded_apps).toEqual(['Bank']);
  await manager.update({ tracking_excluded_apps: ['Bank', 'Diary'] });
  await clock.advanceTo(START + 30_000);
  rmdirSync(`${path}.tmp`);
  await clock.advanceTo(START + 60_000);
  expect(JSON.parse(readFileSync(path, 'utf8')).tracking_excluded_apps).toEqual(['Bank', 'Diary']);
});

const folderOf = ({ manager }: ReturnType<typeof testManager>) =>
  basename(dirname(manager.getSettingsPath()));

const pathsIn = (folder: string) => ({
  userData: join(folder, 'user-data'),
  appData: folder,
  home: folder,
});

describe('an older settings file', () => {
  const brief = { start_time: 1, end_time: 2, duration: 3 };
  const phrases = ['one', 'two', 'three', 'four'];

  it.each<[string, Record<string, unknown>, Partial<Settings>]>([
    [
      'with a break in its first form',
      { currentBreak: { startTime: 1, endTime: 2, duration: 3 } },
      { current_break: brief, __settings_migrated_v1: true },
    ],
    ['with a renamed break', { currentBreak: brief }, { current_break: brief }],
    ['without a break', { currentBreak: null }, { current_break: null, __settings_migrated_v1: true }],
    [
      'that holds both names',
      { currentBreak: { startTime: 7 }, current_break: brief },
      { current_break: brief },
    ],
    [
      'with keys of another version',
      { theme: 'light', some_later_key: [1] },
      { theme: 'light', some_later_key: [1] } as Partial<Settings>,
    ],
    ['with phrases of the person', { unlock_phrases: phrases }, { unlock_phrases: phrases }],
    ['with a damaged list', { no_scan_list: 'all' }, { no_scan_list: [...DEFAULT_NO_SCAN_LIST] }],
    [
      'edited by hand with slips',
      { static_block_list: ['chess', 5], subjective_block_list: 'news', streak: '7', timezone: 'Home' },
      { static_block_list: ['chess'], subjective_block_list: [], streak: 0, timezone: hostTimezone() },
    ],
  ])('%s keeps what is in it', async (_, content, expected) => {
    const { manager, stored } = await loaded(content);
    expect(manager.getSettings()).toMatchObject(expected);
    expect(stored()).toEqual(manager.getSettings());
  });

  it('may begin with the mark that some editors leave', async () => {
    const { manager } = await loaded('\uFEFF{ "theme": "light" }');
    expect(manager.getSettings().theme).toBe('light');
  });

  it('gets its browsers back and the built-in rows of later versions once', async () => {
    const own = { app: 'notes', label: 'Notes', isDefault: false, type: 'app' };
    const old = { app: 'task manager', label: 'Task Manager', isDefault: true };
    const renamed = { app: 'Chrome', label: 'Chrome', isDefault: false };
    const { manager } = await loaded({ no_scan_list: [own, old, renamed] });
    const list = manager.lists.getNoScanList();
    const names = list.map(({ app }) => app);
    expect(list.filter(({ label }) => label === 'Browsers')).toHaveLength(16);
    expect(names.slice(15)).toEqual(['notes', 'Chrome', 'taskmgr', 'searchhost', 'lockapp', 'logonui']);

    await manager.lists.removeFromNoScanList('taskmgr');
    await manager.persistChanges();
    await manager.initialize();
    expect(manager.lists.isAppInNoScanList('taskmgr')).toBe(false);
  });

  it('allows by default no application that only shares letters with a browser or a tool', async () => {
    const { manager } = await loaded({});
    const allowed = ['Google Chrome Helper', 'Zen Browser', 'explorer', 'WindowsTerminal', 'SystemSettings'];
    const others = ['World of Warcraft', 'StarCraft II', 'Citizen', 'Operator', 'Consoles'];
    expect([...allowed, ...others].filter((name) => manager.lists.isAppInNoScanList(name))).toEqual(allowed);
  });

  it.each(['Battle.net', 'Chess.exe'])(
    'allows the application "%s", whose name reads like a website',
    async (name) => {
      const { manager } = await loaded({});
      await manager.lists.addToNoScanList(name);
      const named = [name, `${name.replace('.exe', '')}.exe`, 'Battle', ''];
      expect(named.map((app) => manager.lists.isAppInNoScanList(app))).toEqual([true, true, false, false]);
    },
  );

  it('that can not be read is kept beside the new one', async () => {
    const { manager, path, stored } = await loaded('{ "theme": "li');
    expect(manager.getSettings().theme).toBe('dark');
    expect(readFileSync(`${path}.corrupt`, 'utf8')).toBe('{ "theme": "li');
    expect(stored()).toEqual(manager.getSettings());
  });
});

describe('a list', () => {
  it('holds one form of each entry and finds older forms again', async () => {
    const { manager } = await runningManager();
    Object.assign(manager.settings, { static_block_list: ['Old App'] });
    const answers = [
      await manager.lists.addToStaticBlockList('https://www.Example.com/Feed/?x=1'),
      await manager.lists.addToStaticBlockList('example.com/feed'),
      await manager.lists.addToStaticBlockList(' Chess '),
      await manager.lists.removeFromStaticBlockList('old app'),
      await manager.lists.removeFromStaticBlockList('missing'),
      await manager.lists.addToSubjectiveBlockList(' Celebrity news '),
      await manager.lists.addToSubjectiveBlockList('celebrity NEWS'),
    ];
    expect(answers).toEqual([true, false, true, true, false, true, false]);
    expect(manager.getStaticBlockList()).toEqual(['example.com/feed', 'chess']);
    expect(manager.getSubjectiveBlockList()).toEqual(['Celebrity news']);

    await manager.lists.addToWebsiteAllowlist('HTTPS://Docs.Example.com./a');
    expect(await manager.lists.addToWebsiteAllowlist('docs.example.com')).toEqual(['docs.example.com']);
    expect(await manager.lists.removeFromWebsiteAllowlist('docs.example.com/b')).toEqual([]);
    await manager.lists.addToWebsiteAllowlist('https://www.example.org/');
    await manager.lists.addToStaticBlockList('https://www.example.org/');
    expect(manager.lists.getWebsiteAllowlist()).toEqual([]);
    await expect(manager.lists.addToWebsiteAllowlist('https://')).rejects.toThrow('Website cannot be empty');
  });

  it('of unscanned applications keeps built-in rows on the device and sends the others', async () => {
    const { manager, reached } = await runningManager();
    const answers = [
      await manager.lists.addToNoScanList(' Slack '),
      await manager.lists.addToNoScanList('SLACK'),
      await manager.lists.addToNoScanList('https://example.com/a'),
      await manager.lists.removeFromNoScanList('Chrome'),
    ];
    expect(answers).toEqual([true, false, true, false]);
    expect(manager.getSettings()).toMatchObject({
      user_allowed_apps: ['Slack'],
      website_allowlist: ['example.com'],
    });
    expect(manager.lists.getNoScanList().at(-1)).toMatchObject({ app: 'slack', label: 'Slack', type: 'app' });

    reached.length = 0;
    expect(await manager.lists.removeFromNoScanList('finder')).toBe(true);
    expect([reached, manager.lists.restoreNoScanDefaults(), manager.lists.restoreNoScanDefaults()]).toEqual([
      [],
      true,
      false,
    ]);
  });

  it('stays as it is during an account switch', async () => {
    const { manager } = await runningManager();
    manager.getCommandRouter().beginTransition();
    expect(await manager.lists.addToStaticBlockList('chess')).toBe(true);
    expect(manager.getStaticBlockList()).toEqual([]);
  });
});

describe('a break', () => {
  it('ends on time, also when the computer slept over its end or the program restarted', async () => {
    const clock = new JumpingClock(START);
    const folder = testFolder();
    const start = () => runningManager({ folder, now: clock.now, timers: clock });
    const ended = vi.fn();
    const first = await start();
    await first.manager.startBreak(30);
    expect(first.manager.getRemainingBreakTime()).toBe(30 * 60_000);

    const second = await start();
    expect(second.manager.isOnBreak()).toBe(true);
    await second.manager.breakEnd.resume(ended);
    await clock.advanceTo(START + 29 * 60_000);
    clock.set(START + 50 * 60_000);
    expect([second.manager.isOnBreak(), ended.mock.calls]).toEqual([false, []]);
    await clock.advanceTo(START + 51 * 60_000);
    expect(ended.mock.calls).toEqual([[30]]);
    expect(second.stored().current_break).toBeNull();
  });

  it('lasts no longer when the clock is set back, also while the program is off', async () => {
    const clock = new JumpingClock(START);
    const folder = testFolder();
    const start = () => runningManager({ folder, now: clock.now, timers: clock });
    const { manager } = await start();
    const ended = vi.fn();
    await manager.startBreak(5);
    manager.breakEnd.schedule(START + 5 * 60_000, ended);
    await clock.advanceTo(START + 150_000);
    clock.set(START - 3_600_000);
    await clock.advanceTo(START - 3_600_000 + 149_000);
    expect([manager.isOnBreak(), ended.mock.calls]).toEqual([true, []]);
    await clock.advanceTo(START - 3_600_000 + 151_000);
    expect([manager.isOnBreak(), ended.mock.calls]).toEqual([false, [[5]]]);

    await manager.startBreak(2);
    clock.dropTimers();
    const { manager: next, reached } = await start();
    clock.set(START - 9_000_000);
    await next.breakEnd.resume(ended);
    await clock.advanceTo(START - 9_000_000);
    const end_time = START - 9_000_000 + 120_000;
    expect(reached[0]).toMatchObject(['window', { current_break: { end_time } }]);
    await clock.advanceTo(START - 9_000_000 + 121_000);
    expect([next.isOnBreak(), ended.mock.calls]).toEqual([false, [[5], [2]]]);
  });

  it('that ended while the program was away is cleared at the next start', async () => {
    const clock = new JumpingClock(START);
    const { manager } = await runningManager({ now: clock.now, timers: clock });
    manager.settings.current_break = { start_time: START - 2, end_time: START - 1, duration: 5 };
    const ended = vi.fn();
    await manager.breakEnd.resume(ended);
    await clock.advanceTo(START + 3_600_000);
    expect([manager.getSettings().current_break, ended.mock.calls]).toEqual([null, []]);
  });

  it('has one alarm, the last that was set', async () => {
    const clock = new JumpingClock(START);
    const { manager } = await runningManager({ now: clock.now, timers: clock });
    const [replaced, past, last] = [vi.fn(), vi.fn(), vi.fn()];
    manager.breakEnd.schedule(START + 1000, replaced);
    manager.breakEnd.schedule(START, past);
    await clock.advanceTo(START + 2000);
    manager.breakEnd.schedule(START + 3000, last);
    await clock.advanceTo(START + 4000);
    expect([replaced, past, last].map(({ mock }) => mock.calls)).toEqual([[], [], [[null]]]);
  });
});

describe('what is shown once', () => {
  const isTourDue = ({ settings }: DesktopSettingsManager) => settings.product_tour_state === 'pending';

  it('follows the person from the first start to the tour', async () => {
    const { manager } = await runningManager({ now: () => START });
    reconcileStamps(manager, '1.2.0');
    expect([shouldShowWhatsNew(manager, '9.0.0'), isTourDue(manager)]).toEqual([false, false]);

    markOnboardingCompleted(manager, { role: 'designer' });
    reconcileStamps(manager, '1.9.0');
    expect([shouldShowWhatsNew(manager, '1.2.0'), isTourDue(manager)]).toEqual([false, true]);
    expect(manager.getSettings().onboarding_completed_at).toBe(START);
    expect(shouldShowWhatsNew(manager, '1.10.0')).toBe(true);
  });

  it('is neither a tour nor lost time for an install that is older than both', async () => {
    const { manager } = await runningManager({ now: () => START });
    manager.settings.onboarding_completed = true;
    reconcileStamps(manager, '1.2.0');
    expect(manager.getSettings()).toMatchObject({
      product_tour_state: 'seen',
      onboarding_completed_at: START,
    });
  });

  it('starts over within seconds when the backend does not answer', async () => {
    const clock = new JumpingClock(START);
    const getBackend = () => ({ rpc: () => new Promise<never>(() => {}) });
    const { manager, stored } = await runningManager({ now: clock.now, timers: clock, getBackend });
    manager.settings.onboarding_completed = true;
    const reset = resetOnboarding(manager);
    await clock.advanceTo(START + 4000);
    await reset;
    expect(stored().onboarding_completed).toBe(false);
  });

  it('starts over where nobody is signed in', async () => {
    const { manager, stored } = await runningManager({ userId: null });
    manager.settings.onboarding_completed = true;
    await manager.persistChanges();
    await resetOnboarding(manager);
    expect(stored().onboarding_completed).toBe(false);
  });
});

it.each([
  [{ enabled: false, schedule_enabled: false }, false],
  [{ schedule_enabled: false, schedule: { startTime: 0, endTime: 0, days: [] } }, true],
  [{ schedule: null }, true],
  [{ schedule: { startTime: 0, endTime: 0, days: [] } }, false],
])('blocks with %j: %s', async (settings, active) => {
  const { manager } = await runningManager();
  Object.assign(manager.settings, settings);
  expect(manager.isActive()).toBe(active);
});

it.each([
  ['Europe/Berlin', 'Europe/Berlin'],
  ['Etc/Unknown', 'UTC'],
])('where the computer names no zone, makes of the stored %s %s', async (stored, timezone) => {
  const { manager } = await runningManager({ hostTimezone: () => null });
  manager.settings.timezone = stored;
  await manager.ensureTimezoneMatchesSystem();
  expect(manager.settings.timezone).toBe(timezone);
});

it('takes over the zone of the computer, once', async () => {
  const { manager, reached } = await runningManager({ hostTimezone: () => 'Asia/Tokyo' });
  manager.settings.timezone = 'UTC';
  await manager.ensureTimezoneMatchesSystem();
  await manager.ensureTimezoneMatchesSystem();
  expect(reached.filter(([name]) => name === 'window')).toEqual([['window', { timezone: 'Asia/Tokyo' }]]);
});
