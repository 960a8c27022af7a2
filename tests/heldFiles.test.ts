import * as fs from 'node:fs';
import type * as promises from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ONE_MINUTE_MS } from '@workmosaic/shared';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { startBackend } from '../backend/server.ts';
import { DayPlayer } from '../days/player/dayPlayer.ts';
import { removeFolder } from '../scripts/tools/removeFolder.ts';

/** Files that something else holds, by their names, with how many reads it refuses still. */
const held = new Map<string, number>();

const refuseHeld = (path: unknown) => {
  const [name, refusals = 0] = [...held].find(([each]) => String(path).endsWith(each)) ?? [];
  if (name === undefined || refusals <= 0) return;
  held.set(name, refusals - 1);
  throw Object.assign(new Error('resource busy or locked'), { code: 'EBUSY' });
};

vi.mock('node:fs', async (original) => {
  const actual = await original<typeof fs>();
  const readFileSync = (path: fs.PathOrFileDescriptor, options: never) => {
    refuseHeld(path);
    return actual.readFileSync(path, options);
  };
  const openSync = (path: fs.PathLike, flags: fs.OpenMode, mode?: fs.Mode) => {
    refuseHeld(path);
    return actual.openSync(path, flags, mode);
  };
  return { ...actual, readFileSync, openSync };
});
vi.mock('node:fs/promises', async (original) => {
  const actual = await original<typeof promises>();
  const readFile = async (path: string, options: never) => {
    refuseHeld(path);
    return actual.readFile(path, options);
  };
  const open = async (path: string, flags?: string, mode?: fs.Mode) => {
    refuseHeld(path);
    return actual.open(path, flags, mode);
  };
  return { ...actual, readFile, open };
});

beforeEach(() => {
  onTestFinished(() => held.clear());
});

/** Somebody with choices of their own, ten minutes into their day. */
async function aPersonWithChoices() {
  const folder = fs.mkdtempSync(join(tmpdir(), 'held-'));
  onTestFinished(() => removeFolder(folder));
  const start = Date.parse('2026-03-10T09:00:00+01:00');
  let now = () => start;
  const backend = await startBackend({ port: 0, dataFolder: join(folder, 'backend'), now: () => now() });
  onTestFinished(() => backend.stop());
  const settings = {
    tracking_excluded_apps: ['Bank'],
    read_coding_agent_history: false,
    static_block_list: ['chess'],
  };
  const player = new DayPlayer(
    { platform: 'darwin', timezone: 'Europe/Berlin', start, settings },
    { backend, folder: join(folder, 'user') },
  );
  now = player.clock.now;
  const sent: string[] = [];
  const { fetch } = globalThis;
  vi.spyOn(globalThis, 'fetch').mockImplementation((address, init) => {
    sent.push(`${address} ${init?.body}`);
    return fetch(address, init);
  });
  await player.begin();
  onTestFinished(() => player.quit());
  await player.ask('settings:markOnboardingCompleted', {});
  const live = (minutes: number) => player.passUntil(now() + minutes * ONE_MINUTE_MS);
  const work = async (...apps: string[]) => {
    for (const app of apps) {
      await player.happen({ input: true, focus: { app, title: app } });
      await live(10);
    }
  };
  await work('Code');
  return {
    player,
    sent,
    live,
    work,
    file: (name: string) => join(folder, 'user', name),
    restart: () => player.happen({ restart: true }),
    settings: () => player.ask('settings:get'),
    async recordedApps() {
      await work('Finder');
      const visits = player.program!.services.taskInference!.getSpanStore()!.readAll();
      return visits.map(({ app }) => app);
    },
    kept: settings,
  };
}

it.each(['workmosaic-settings.json', 'auth-session.json'])(
  'starts as ever when %s can be read after a moment',
  async (name) => {
    const { player, restart, settings, kept } = await aPersonWithChoices();
    await player.quit();
    held.set(name, 2);
    await player.begin();
    expect(held.get(name)).toBe(0);
    expect(player.program!.isSignedIn()).toBe(true);
    expect(await settings()).toMatchObject(kept);
    await restart();
    expect(await settings()).toMatchObject(kept);
  },
);

it('tells once that damaged settings took the exclusions with them', async () => {
  const { player, file, restart, settings } = await aPersonWithChoices();
  await player.quit();
  fs.writeFileSync(file('workmosaic-settings.json'), '');
  await player.begin();
  await restart();
  expect(await settings()).toMatchObject({ tracking_excluded_apps: [] });
  expect(player.notices.map(({ title }) => title)).toEqual(["Workmosaic's settings were damaged"]);
});

it.each(['workmosaic-settings.json', 'auth-session.json'])(
  'records, sends and writes nothing while %s can’t be read, and then goes on by itself',
  async (name) => {
    const { player, sent, live, work, settings, kept, file, recordedApps } = await aPersonWithChoices();
    await player.quit();
    const before = fs.readFileSync(file(name), 'utf8');
    held.set(name, Number.POSITIVE_INFINITY);
    sent.length = 0;
    await player.begin();
    await work('Notes', 'Bank');
    expect(sent).toEqual([]);
    expect(await player.ask('app:getUnreadableFile')).toBe(file(name));
    held.clear();
    expect(fs.readFileSync(file(name), 'utf8')).toBe(before);
    await live(1);
    expect(await player.ask('app:getUnreadableFile')).toBeNull();
    expect(player.program!.isSignedIn()).toBe(true);
    expect(await settings()).toMatchObject(kept);
    await work('Bank', 'Preview');
    expect(await recordedApps()).toEqual(['Code', 'Preview']);
    expect(sent.join()).not.toMatch(/Bank|Notes/);
  },
);

it('pauses from its start on when the person chose that while it waited for a file', async () => {
  const { player, live, work, recordedApps } = await aPersonWithChoices();
  await player.quit();
  held.set('workmosaic-settings.json', Number.POSITIVE_INFINITY);
  await player.begin();
  player.program!.clickTray('1 hour');
  await live(10);
  held.clear();
  await work('Notes', 'Mail', 'Notes', 'Mail', 'Bank', 'Preview');
  expect(await recordedApps()).toEqual(['Code', 'Preview']);
});

it('keeps a pause that can’t be read, and ends it on time once it can', async () => {
  const { player, work, recordedApps } = await aPersonWithChoices();
  await player.ask('tracking:pause', '1h');
  await player.quit();
  held.set('tracking-pause.json', Number.POSITIVE_INFINITY);
  await player.begin();
  await work('Notes', 'Bank');
  expect(await player.ask('tracking:getState')).toEqual({ stopped: true, paused_until: null });
  held.clear();
  await work('Mail', 'Bank', 'Bank', 'Bank', 'Preview');
  expect(await player.ask('tracking:getState')).toMatchObject({ stopped: false });
  expect(await recordedApps()).toEqual(['Code', 'Preview']);
});

it('loses nothing of its other files when none of them can be read at a start', async () => {
  const { player, live, work, file } = await aPersonWithChoices();
  const visit = { browser: 'Google Chrome', tab: 1, seconds: 400, playing: false, extract: '' };
  for (const name of ['plan', 'report', 'budget'])
    await player
      .happen({ visit: { ...visit, url: `https://docs.example/${name}`, title: name } })
      .then(() => live(8));
  await work('Chess', 'Notes');
  await live(20);
  await player.quit();
  const names = fs
    .readdirSync(file(''), { recursive: true, encoding: 'utf8' })
    .filter((name) => name.endsWith('.json') && !/settings|auth-session|home/.test(name));
  const entriesIn = (name: string) => {
    const content = JSON.parse(fs.readFileSync(file(name), 'utf8'));
    return Object.keys(content.entries ?? content);
  };
  const before = new Map(names.map((name) => [name, entriesIn(name)]));
  expect(names).toEqual(expect.arrayContaining(['account-turns.json', 'analytics.json', 'device-id.json']));

  for (const name of names) held.set(name, Number.POSITIVE_INFINITY);
  await player.begin();
  await work('Mail', 'Chess');
  held.clear();
  await work('Preview', 'Mail', 'Notes');
  await player.quit();
  for (const [name, entries] of before)
    if (fs.existsSync(file(name)))
      expect([name, entriesIn(name)]).toEqual([name, expect.arrayContaining(entries)]);
    else expect(name).toContain('task-span-open');
});

it.each([1, Number.POSITIVE_INFINITY])(
  'keeps the timeline whole when the ledger of visits refuses %d reads at a start',
  async (refusals) => {
    const { player, work, recordedApps } = await aPersonWithChoices();
    await work('Notes', 'Mail', 'Preview');
    await player.quit();
    held.set('task-spans.jsonl', refusals);
    await player.begin();
    await work('Bank');
    held.clear();
    await work('Code');
    expect(await recordedApps()).toEqual(['Code', 'Notes', 'Mail', 'Preview', 'Code']);
    const [userId] = player.accounts.keys();
    const { data } = player.program!.services.taskEventStore!.selectHotWindow({
      userId,
      sinceIso: '2026-03-10T00:00:00Z',
    });
    expect(data.map(({ title }) => title).reverse()).toEqual(['Code', 'Notes', 'Email', 'Preview', 'Code']);
  },
);
