import type { Settings } from '@workmosaic/shared';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { createFakePlatform } from '../platform/fake/createFakePlatform.ts';
import { type RunningManagerOptions, runningManager } from '../settings/testing/testManager.ts';
import type { NewTaskEventRow } from '../stats/taskEventRows.ts';
import { logAppError } from '../utils/appErrorsLogger.ts';
import { JumpingClock } from '../utils/testing/jumpingClock.ts';
import { untilIdle } from '../utils/testing/untilIdle.ts';
import { registerCommandHandlers } from './commandHandlers.ts';
import type { Command } from './commands.ts';

vi.mock(import('../utils/appErrorsLogger.ts'), { spy: true });

const NOON = Date.parse('2026-03-10T11:00:00Z');
const TODAY = '2026-03-10';

beforeEach(() => {
  vi.clearAllMocks();
});

const loggedErrors = () => vi.mocked(logAppError).mock.calls;

/** A router among its services, on 10 March at noon in Berlin. */
async function aRouter(settings: Partial<Settings> = {}, options: RunningManagerOptions = {}) {
  const running = await runningManager({ now: () => NOON, ...options });
  Object.assign(running.manager.settings, { timezone: 'Europe/Berlin', last_active_day: TODAY, ...settings });
  const router = running.manager.getCommandRouter();
  const { reached } = running;
  /** What a command reached, once everything that it began behind its answer has ended. */
  const send = async (command: unknown, context = {}) => {
    reached.length = 0;
    const answer = await router.dispatch(command as Command, context);
    await untilIdle();
    return { answer, reached: reached.map((entry) => entry) };
  };
  return { ...running, router, send };
}

describe('a settings change', () => {
  it('reaches memory, window, every other extension and the backend, once each', async () => {
    const { manager, send, stored } = await aRouter();
    const listener = vi.fn();
    manager.onChange(listener);
    const command = { type: 'SETTINGS_UPDATE', updates: { theme: 'light', _source: 'page', _priority: 1 } };
    const { reached } = await send(command, { originSocketId: 'socket-1' });

    expect(reached).toEqual([
      ['window', { theme: 'light' }],
      ['extensions', 'socket-1', { theme: 'light' }],
      ['merge_app_settings', { theme: 'light' }],
    ]);
    expect(listener.mock.calls).toEqual([[{ changes: { theme: 'light' }, source: 'command' }]]);
    await manager.persistChanges();
    expect(stored()).toEqual(manager.getSettings());
    expect(stored()).toMatchObject({ theme: 'light' });
  });

  it('keeps what describes this machine away from the backend', async () => {
    const { send } = await aRouter();
    const updates = { read_screen_text: true, tracking_excluded_apps: ['Diary'], current_break: null };
    const { reached } = await send({ type: 'SETTINGS_UPDATE', updates });
    expect(reached.map(([name]) => name)).toEqual(['window', 'extensions']);
  });

  it.each([
    ['no command', null],
    ['a type that is no text', { type: 5 }],
    ['an unknown type', { type: 'NO_SUCH' }],
    ['no updates', { type: 'SETTINGS_UPDATE' }],
    ['empty updates', { type: 'SETTINGS_UPDATE', updates: {} }],
    ['only labels of the page', { type: 'SETTINGS_UPDATE', updates: { _source: 'page' } }],
    ['a block without a source', { type: 'BLOCK_FIRED' }],
  ])('is none with %s', async (_, command) => {
    const { send } = await aRouter();
    expect(await send(command)).toEqual({ answer: undefined, reached: [] });
  });

  it('stands when the backend refuses it, and the log says why', async () => {
    const { manager, send } = await aRouter({}, { userId: null });
    // The backend is told of the theme only.
    for (const updates of [{ theme: 'light' }, { read_screen_text: true }])
      await send({ type: 'SETTINGS_UPDATE', updates });
    expect(manager.getSettings()).toMatchObject({ theme: 'light', read_screen_text: true });
    expect(loggedErrors()).toEqual([['settings_write_failed', { reason: 'not_authenticated' }]]);
  });
});

it('refuses every command during an account switch and takes them again afterwards', async () => {
  const { router, send } = await aRouter();
  const change = { type: 'SETTINGS_UPDATE', updates: { theme: 'light' } };
  router.beginTransition();
  for (const command of [change, { type: 'USE_UNBLOCK' }, { type: 'NO_SUCH' }]) {
    const refusal = { ok: false, reason: 'transition_pending' };
    expect(await send(command)).toEqual({ answer: refusal, reached: [] });
  }
  router.endTransition();
  expect((await send(change)).reached).toHaveLength(3);
});

it('takes commands of a page, who hears of failures only', async () => {
  const { manager } = await aRouter();
  const answersFor = (settingsManager?: typeof manager) => {
    const { platform, ask } = createFakePlatform();
    registerCommandHandlers(platform.channels, { services: { settingsManager } });
    return ask('command:dispatch', { type: 'DAY_ROLLOVER' });
  };
  expect(await answersFor()).toEqual({ ok: false, error: 'SettingsManager not initialized' });
  manager.getCommandRouter().beginTransition();
  expect(await answersFor(manager)).toEqual({ ok: true });
  manager.getCommandRouter().endTransition();
  vi.spyOn(manager.getCommandRouter(), 'dispatch').mockRejectedValue(new Error('The disk is full'));
  expect(await answersFor(manager)).toEqual({ ok: false, error: 'The disk is full' });
});

describe('a block', () => {
  const block = { type: 'BLOCK_FIRED', source: 'text', id: 'b1', url: '', app_name: 'Chess', confidence: 0 };

  it.each([
    ['is stored once a full disk has room again', false, 1],
    ['that waits for room is never stored for the next person', true, 0],
  ])('%s', async (_, isSwitched, stored) => {
    const timers = new JumpingClock(NOON);
    const { ledger, router, send, reached } = await aRouter({}, { timers });
    const full = { success: false, error: 'database or disk is full' } as const;
    vi.spyOn(ledger, 'insertBlock').mockReturnValueOnce(full).mockReturnValueOnce(full);
    await send(block);
    if (isSwitched) router.beginTransition();
    router.endTransition();
    await timers.advanceTo(NOON + 120_000);
    expect(reached.filter(([name]) => name === 'appendBlockEvent')).toHaveLength(stored);
  });

  it('raises the day and is stored, counted and shown', async () => {
    const { send, services } = await aRouter({ today_blocked_count: 2 });
    services.deviceId = { getDeviceId: () => 'device-1' };
    const row = {
      id: 'b1',
      occurred_at: '2026-03-10T11:00:00.000Z',
      local_date: TODAY,
      url: null,
      app_name: 'Chess',
      page_title: null,
      reason: null,
      source: 'text',
      confidence: 0,
      active_task_title: null,
      device_id: 'device-1',
    };
    const { reached } = await send(block);
    expect(reached.toSorted()).toEqual([
      ['appendBlockEvent', row],
      ['extensions', null, { today_blocked_count: 3 }],
      ['incrementLifetime'],
      ['merge_app_settings', { today_blocked_count: 3 }],
      ['stats:event', { kind: 'block_inserted', row }],
      ['window', { today_blocked_count: 3 }],
    ]);
  });

  it('is the first of its day, also when that has only just begun', async () => {
    const { manager, send } = await aRouter({ last_active_day: '2026-03-09', today_blocked_count: 9 });
    for (const command of [block, { type: 'DAY_ROLLOVER' }]) await send(command);
    expect(manager.getSettings().today_blocked_count).toBe(1);
  });

  it('is counted once in the statistics however often its sender tries', async () => {
    const { send } = await aRouter();
    await send(block);
    const { reached } = await send(block);
    expect(reached.map(([name]) => name)).toEqual(['window', 'extensions', 'merge_app_settings']);
  });

  it('is noted once a day from the five hundredth on, and never capped', async () => {
    const { manager, send } = await aRouter({ today_blocked_count: 498 });
    for (let fired = 499; fired <= 501; fired += 1) await send({ ...block, id: null });
    expect(manager.getSettings().today_blocked_count).toBe(501);
    expect(loggedErrors()).toEqual([['block_row_rate_high', { day: TODAY, fired_today: 500 }]]);
  });
});

describe('an unblock', () => {
  it('is taken from the day and shown, until none is left', async () => {
    const { ledger, send } = await aRouter({ daily_quota: 2 });
    const row = { local_date: TODAY, unblocks_used: 1, daily_quota: 2 };
    expect((await send({ type: 'USE_UNBLOCK' })).reached).toEqual([
      ['upsertUnblockDay', row],
      ['stats:event', { kind: 'unblock_day_updated', row }],
      ['window', { blocks_left: 1 }],
      ['extensions', null, { blocks_left: 1 }],
    ]);
    await send({ type: 'USE_UNBLOCK' });
    expect((await send({ type: 'USE_UNBLOCK' })).reached).toEqual([]);
    expect(ledger.getUnblockDay(TODAY)?.unblocks_used).toBe(2);
  });

  it('counts by the ledger of whoever is signed in', async () => {
    const { manager, router, ledger, services, reached } = await aRouter({ daily_quota: 5, blocks_left: 5 });
    ledger.ensureUser('ann');
    for (let used = 0; used < 3; used += 1) ledger.noteUnblock({ localDate: TODAY, dailyQuota: 5 });
    for (const _ of ['once', 'and not again']) router.refreshBlocksLeft();
    expect(reached).toEqual([
      ['window', { blocks_left: 2 }],
      ['extensions', null, { blocks_left: 2 }],
    ]);
    manager.settings.daily_quota = 1;
    expect(router.unblocksLeft()).toBe(0);
    services.authManager = undefined;
    expect(router.unblocksLeft()).toBe(2);
  });

  it('counts down in memory while no ledger can answer', async () => {
    const { send } = await aRouter({ blocks_left: 3 }, { userId: null });
    expect((await send({ type: 'USE_UNBLOCK' })).reached).toEqual([
      ['window', { blocks_left: 2 }],
      ['extensions', null, { blocks_left: 2 }],
    ]);
  });
});

describe('a new day', () => {
  it.each([
    { case: 'one unblock kept', last_active_day: '2026-03-09', used: 4, streak: 7 },
    { case: 'every unblock spent', last_active_day: '2026-03-09', used: 5, streak: 0 },
    { case: 'days without the program', last_active_day: '2026-03-05', used: 1, streak: 7 },
    { case: 'a day without unblocks', last_active_day: '2026-03-09', used: 0, streak: 7 },
    { case: 'no ledger row and none left', last_active_day: '2026-03-09', used: 0, left: 0, streak: 0 },
    { case: 'a first run', last_active_day: null, used: 0, streak: 6 },
    { case: 'a move to an earlier day', last_active_day: '2026-03-11', used: 0, streak: 6 },
  ])('scores $case', async ({ last_active_day, used, left = 5, streak }) => {
    const { manager, ledger, send } = await aRouter({ last_active_day, streak: 6, today_blocked_count: 9 });
    manager.settings.blocks_left = left;
    ledger.ensureUser('ann');
    for (let count = 0; count < used; count += 1) {
      ledger.noteUnblock({ localDate: last_active_day!, dailyQuota: 5 });
    }
    const day = { today_blocked_count: 0, last_active_day: TODAY, streak };
    expect((await send({ type: 'DAY_ROLLOVER' })).reached).toEqual([
      ['window', { blocks_left: 5, ...day }],
      ['extensions', null, { blocks_left: 5, ...day }],
      ['merge_app_settings', day],
    ]);
    expect((await send({ type: 'DAY_ROLLOVER' })).reached).toEqual([]);
  });

  it.each([
    { case: 'a flight west', days: ['11', '10', '11', '12'], streak: 2 },
    { case: 'a clock set forward and back', days: ['13', '10', '11', '12'], streak: 2 },
    {
      case: 'a clock that was years ahead for two days',
      days: ['2030', '2031', '10', '11', '12'],
      streak: 3,
    },
  ])('counts each date once after $case', async ({ days, streak }) => {
    let now = NOON;
    const { manager, send } = await aRouter({ streak: 0 }, { now: () => now });
    for (const day of days) {
      now = Date.parse(day.length > 2 ? `${day}-03-10T11:00:00Z` : `2026-03-${day}T11:00:00Z`);
      await send({ type: 'DAY_ROLLOVER' });
      expect(manager.settings).toMatchObject({ blocks_left: 5, today_blocked_count: 0 });
    }
    expect(manager.settings.streak).toBe(streak);
  });

  it('begins once, also when a listener of the change asks again', async () => {
    const { manager, router, send } = await aRouter({ last_active_day: '2026-03-09', streak: 1 });
    manager.onChange(() => void router.dispatch({ type: 'DAY_ROLLOVER' }));
    await send({ type: 'DAY_ROLLOVER' });
    expect(manager.getSettings().streak).toBe(2);
  });
});

describe('the timeline', () => {
  const aTask = (id: string): NewTaskEventRow => ({
    id,
    occurred_at: '2026-03-10T09:00:00.000Z',
    title: 'Quarterly planning',
    source: 'inferred',
  });
  const sync = { type: 'TASK_TIMELINE_SYNC', userId: 'ann', freeze: [aTask('a')], tail: [aTask('b')] };

  it('shows newly frozen rows before the tail that replaces their forerunners', async () => {
    const { send } = await aRouter();
    const { answer, reached } = await send(sync);
    expect(answer).toEqual({ ok: true, freezeInserted: ['a'], watermarkAdvanced: false });
    expect(reached).toEqual([
      ['appendTaskEvent', aTask('a')],
      ['stats:event', { kind: 'task_inserted', row: aTask('a') }],
      ['replaceTaskTail', 'ann', [aTask('b')]],
      ['stats:event', { kind: 'tasks_tail_replaced', rows: [aTask('b')] }],
    ]);

    const retried = await send({ ...sync, pushTail: false });
    expect(retried).toEqual({
      answer: { ok: true, freezeInserted: [], watermarkAdvanced: false },
      reached: [],
    });
  });

  it.each([
    ['somebody else', 'ann', 'ben', 'sync_failed'],
    ['nobody signed in', null, 'ann', 'not_authenticated'],
  ])('is left alone for %s', async (_, userId, commandUser, reason) => {
    const { send, timeline } = await aRouter({}, { userId });
    const { answer, reached } = await send({ ...sync, userId: commandUser });
    expect([answer, reached, timeline.rows]).toEqual([{ ok: false, reason }, [], []]);
    expect(loggedErrors()).toEqual([['task_event_write_failed', { source: 'timeline_sync', reason }]]);
  });

  it('takes single rows one after the other, and none of somebody else', async () => {
    const { send, timeline } = await aRouter();
    const events = [aTask('a'), { ...aTask('foreign'), user_id: 'ben' }, aTask('b')];
    const { reached } = await send({ type: 'TASK_INFERRED', events });
    expect(timeline.rows.map(({ id, user_id }) => [id, user_id])).toEqual([
      ['a', 'ann'],
      ['b', 'ann'],
    ]);
    expect(reached.filter(([name]) => name === 'stats:event')).toHaveLength(2);
  });
});
