import { ONE_DAY_MS, ONE_MINUTE_MS, type Settings } from '@workmosaic/shared';
import { expect, it, vi } from 'vitest';
import { JumpingClock } from '../utils/testing/jumpingClock.ts';
import type { DesktopSettingsManager } from './desktopSettingsManager.ts';
import { markOnboardingCompleted } from './shownOnce.ts';
import { runningManager, signedInAs, timersUntilKilled } from './testing/testManager.ts';

const UTC = { timezone: 'UTC' };

/** One computer, and a backend that can be away, refuse a key, or answer everything with a message. */
function aComputer(rows: Record<string, Partial<Settings>>) {
  const clock = new JumpingClock(Date.parse('2026-03-10T08:00:00Z'));
  const backend = {
    rows,
    isAway: false,
    refusedKey: null as keyof Settings | null,
    message: null as object | null,
    onWrite: () => {},
    /** How long the answer with a row is on its way. */
    answerMs: 0,
  };
  let folder: string | undefined;
  let processes = 0;
  const rpc = async (procedure: string, args: Record<string, unknown>) => {
    const { p_user_id, p_data } = args as { p_user_id: string; p_data?: Partial<Settings> };
    const { isAway, refusedKey, message } = backend;
    if (isAway) return { data: null, error: { message: 'fetch failed' } };
    if (message) return { data: message, error: null };
    if (procedure === 'get_or_create_app_settings') {
      const data = structuredClone(rows[p_user_id]);
      if (backend.answerMs > 0) await new Promise<void>((answer) => clock.after(backend.answerMs, answer));
      return { data, error: null };
    }
    backend.onWrite();
    if (refusedKey && p_data && refusedKey in p_data) return { data: null, error: { message: 'refused' } };
    Object.assign(rows[p_user_id], p_data);
    return { data: null, error: null };
  };
  /** A new process on the same disk; what the one before held in memory is gone. */
  const start = async (userId: string | null): Promise<DesktopSettingsManager> => {
    processes += 1;
    const own = processes;
    const started = await runningManager({
      ...(folder && { folder }),
      userId,
      now: clock.now,
      timers: timersUntilKilled(clock, () => own !== processes),
      hostTimezone: () => 'UTC',
      getBackend: () => ({ rpc }),
    });
    folder = started.folder;
    const { manager } = started;
    if (userId) await signIn(manager, userId, manager.account.pullFromSupabase());
    return manager;
  };
  const signIn = async (manager: DesktopSettingsManager, userId: string, pulled?: Promise<unknown>) => {
    Object.assign(manager.services, { authManager: signedInAs(userId) });
    await pulled;
    if (manager.account.needsTransition(userId)) await manager.account.transitionToUser(userId);
    await clock.advanceTo(clock.now());
  };
  const aMinute = () => clock.advanceTo(clock.now() + ONE_MINUTE_MS);
  return { backend, clock, start, signIn, aMinute };
}

it('keeps what was changed in an outage over a restart, and leaves all else to the row', async () => {
  const ann = { ...UTC, daily_email_enabled: true, static_block_list: ['chess', 'mail'], daily_quota: 5 };
  const { backend, start, aMinute } = aComputer({ ann });
  const before = await start('ann');
  backend.isAway = true;
  await before._dispatchSettingsUpdate({ daily_email_enabled: false });
  await before.lists.removeFromStaticBlockList('mail');
  await before._dispatchSettingsUpdate({ notifications_permission_confirmed: true });
  await before.persistChanges();
  ann.daily_quota = 9;

  const offline = await start('ann');
  const changed = {
    daily_email_enabled: false,
    static_block_list: ['chess'],
    notifications_permission_confirmed: true,
  };
  expect(offline.getSettings()).toMatchObject(changed);
  backend.isAway = false;
  const after = await start('ann');
  expect(after.getSettings()).toMatchObject({ ...changed, daily_quota: 9 });
  expect(backend.rows.ann).toMatchObject({ ...changed, daily_quota: 9 });

  // The row has received the value, so from now on the row decides about it again.
  ann.daily_email_enabled = true;
  await aMinute();
  expect((await start('ann')).getSettings().daily_email_enabled).toBe(true);
});

it('leaves a change that the row has received to the row, also when the program is killed', async () => {
  const { backend, start, aMinute } = aComputer({ ann: { ...UTC, static_block_list: [] } });
  const manager = await start('ann');
  backend.answerMs = 1000;
  await manager.lists.addToStaticBlockList('chess');
  await aMinute();
  backend.answerMs = 0;
  expect(backend.rows.ann.static_block_list).toEqual(['chess']);
  backend.rows.ann.static_block_list = [];
  expect((await start('ann')).getSettings().static_block_list).toEqual([]);
});

it('keeps a key that changes again while its earlier value is on the way', async () => {
  const { backend, start, aMinute } = aComputer({ ann: { ...UTC } });
  const manager = await start('ann');
  const listener = vi.fn();
  manager.onChange(listener);
  backend.onWrite = () => {
    backend.isAway = true;
    void manager._dispatchSettingsUpdate({ daily_email_time: '09:00' });
  };
  await manager._dispatchSettingsUpdate({ daily_email_time: '07:00' });
  await aMinute();
  expect(backend.rows.ann.daily_email_time).toBe('07:00');
  backend.isAway = false;
  backend.onWrite = () => {};
  await aMinute();
  expect(backend.rows.ann.daily_email_time).toBe('09:00');
  // Who couldn't reach the backend at the change either tries again.
  expect(listener).toHaveBeenLastCalledWith({ changes: { daily_email_time: '09:00' }, source: 'sent' });
});

it('keeps what changes while an older row is on its way', async () => {
  const { backend, clock, start, aMinute } = aComputer({ ann: { ...UTC, daily_quota: 5 } });
  const manager = await start('ann');
  backend.answerMs = 1000;
  const pulled = manager.account.pullFromSupabase();
  await clock.advanceTo(clock.now());
  await manager._dispatchSettingsUpdate({ daily_quota: 3 });
  await aMinute();
  expect([await pulled, manager.getSettings().daily_quota]).toEqual([true, 3]);
});

it.each([
  {
    read: 'at start',
    afterMs: 500,
    ask: (manager: DesktopSettingsManager) => manager.account.pullFromSupabase(),
  },
  {
    read: 'once more after a change',
    afterMs: 1500,
    ask: ({ lists }: DesktopSettingsManager) => lists.addToStaticBlockList('late.example'),
  },
])('shows nobody the row of the person before, which was read $read', async ({ afterMs, ask }) => {
  const rows = { ann: { ...UTC, static_block_list: ['ann.example'] }, ben: { ...UTC } };
  const { backend, clock, start, signIn } = aComputer(rows);
  const manager = await start('ann');
  rows.ann.static_block_list = ['elsewhere.example'];
  backend.answerMs = 1000;
  void ask(manager);
  await clock.advanceTo(clock.now() + afterMs);
  void signIn(manager, 'ben');
  await clock.advanceTo(clock.now() + 600);
  expect(manager.getSettings().static_block_list).toEqual([]);
});

it('sends the others although the backend refuses one value, and that one until it is taken', async () => {
  const { backend, start, aMinute } = aComputer({ ann: { ...UTC, theme: 'dark' } });
  const manager = await start('ann');
  backend.refusedKey = 'theme';
  await manager._dispatchSettingsUpdate({ theme: 'light', daily_quota: 3 });
  await manager._dispatchSettingsUpdate({ organization_name: 'Looms' });
  await aMinute();
  expect(backend.rows.ann).toMatchObject({ theme: 'dark', daily_quota: 3, organization_name: 'Looms' });
  expect((await start('ann')).getSettings().theme).toBe('light');
  backend.refusedKey = null;
  await aMinute();
  expect(backend.rows.ann.theme).toBe('light');
});

it.each([{ error: true, message: 'Back in an hour' }, { message: 'Maintenance' }])(
  'takes the message %j in place of an answer for no answer',
  async (message) => {
    const { backend, start, signIn, aMinute } = aComputer({
      ann: { ...UTC },
      ben: { ...UTC, daily_quota: 7 },
    });
    const manager = await start('ann');
    backend.message = message;
    await manager._dispatchSettingsUpdate({ daily_quota: 3 });
    await signIn(manager, 'ben');
    expect(manager.getSettings()).toMatchObject({ account_switch_pending: true });
    expect(manager.getSettings()).not.toHaveProperty('message');
    backend.message = null;
    await aMinute();
    expect(manager.getSettings().daily_quota).toBe(7);
    await signIn(manager, 'ann');
    await aMinute();
    expect(backend.rows.ann.daily_quota).toBe(3);
  },
);

it('keeps unsent changes for their own account while another one is signed in', async () => {
  const rows = { ann: { ...UTC, daily_quota: 5 }, ben: { ...UTC, daily_quota: 7 } };
  const { backend, start, signIn, aMinute } = aComputer(rows);
  const manager = await start('ann');
  backend.isAway = true;
  await manager._dispatchSettingsUpdate({ daily_quota: 1, website_allowlist: ['ann.example'] });
  await manager.lists.addToNoScanList('Notes');
  backend.isAway = false;
  await signIn(manager, 'ben');
  await aMinute();
  expect(manager.getSettings()).toMatchObject({ daily_quota: 7, website_allowlist: [] });
  expect(JSON.stringify(manager.getSettings())).not.toContain('ann');
  expect(rows).toMatchObject({ ann: { daily_quota: 5 }, ben: { daily_quota: 7 } });

  backend.isAway = true;
  const offline = await start('ann');
  expect(offline.getSettings()).toMatchObject({ daily_quota: 1, website_allowlist: ['ann.example'] });
  expect(offline.lists.isAppInNoScanList('Notes')).toBe(true);
  backend.isAway = false;
  await aMinute();
  expect(rows.ann).toMatchObject({ daily_quota: 1, website_allowlist: ['ann.example'] });
});

it.each([
  { next: 'ann', quotas: { ann: 2, ben: 7 } },
  { next: 'ben', quotas: { ann: 5, ben: 7 } },
])('gives what was changed after a sign-out to $next only if they come back', async ({ next, quotas }) => {
  const rows = { ann: { ...UTC, daily_quota: 5 }, ben: { ...UTC, daily_quota: 7 } };
  const { start, signIn, aMinute } = aComputer(rows);
  const manager = await start('ann');
  Object.assign(manager.services, { authManager: signedInAs(null) });
  await manager._dispatchSettingsUpdate({ daily_quota: 2 });
  await signIn(manager, next);
  await aMinute();
  await signIn(manager, 'ann');
  await aMinute();
  expect({ ann: rows.ann.daily_quota, ben: rows.ben.daily_quota }).toEqual(quotas);
});

it('keeps the first steps of a new account whose row could not be read, over a restart too', async () => {
  const row = { onboarding_completed: false, daily_email_enabled: true, lockdown_enabled: true, streak: 4 };
  const rows = { ann: { ...UTC, ...row } };
  const { backend, start, signIn, aMinute } = aComputer(rows);
  const manager = await start(null);
  backend.isAway = true;
  await signIn(manager, 'ann');
  await manager._dispatchSettingsUpdate({ daily_email_enabled: false, subjective_block_list: ['Tech news'] });
  await manager._dispatchSettingsUpdate({ blocker_mode: 'friendly', lockdown_enabled: false });
  await manager.getCommandRouter().dispatch({ type: 'DAY_ROLLOVER' });
  markOnboardingCompleted(manager, { attribution: 'Friend' });
  await manager.persistChanges();
  const chosen = {
    onboarding_completed: true,
    daily_email_enabled: false,
    subjective_block_list: ['Tech news'],
    blocker_mode: 'friendly',
  };

  expect((await start('ann')).getSettings()).toMatchObject(chosen);
  backend.isAway = false;
  await aMinute();
  expect(rows.ann).toMatchObject({ ...chosen, lockdown_enabled: true, streak: 4 });
});

it.each([
  { case: 'the same day', day: '2026-03-10', streak: 8 },
  { case: 'a later one', day: '2026-03-11', streak: 20 },
  { case: 'the same day, after a sign-out', day: '2026-03-10', streak: 8, isSignedOut: true },
  { case: 'a later one, after a sign-out', day: '2026-03-11', streak: 20, isSignedOut: true },
])('counts on from its own numbers unless another device is further: $case', async (given) => {
  const { day, streak, isSignedOut } = given;
  const rows = { ann: { ...UTC, streak: 7, last_active_day: '2026-03-09', blocks_left: 5 } };
  const { backend, start } = aComputer(rows);
  const manager = await start('ann');
  if (isSignedOut) Object.assign(manager.services, { authManager: signedInAs(null) });
  else backend.isAway = true;
  await manager.getCommandRouter().dispatch({ type: 'DAY_ROLLOVER' });
  await manager.persistChanges();
  backend.isAway = false;
  if (day > '2026-03-10') Object.assign(rows.ann, { streak: 20, last_active_day: day });
  expect((await start('ann')).getSettings()).toMatchObject({ streak, last_active_day: day });
  expect(rows.ann.streak).toBe(streak);
});

it('keeps a streak void that was given up in an outage, although another device has counted on', async () => {
  const rows = { ann: { ...UTC, streak: 7, last_active_day: '2026-03-10' } };
  const { backend, start, aMinute } = aComputer(rows);
  const manager = await start('ann');
  backend.isAway = true;
  manager.account.sender.noteStreakVoided();
  await manager._dispatchSettingsUpdate({ streak: 0 });
  await manager.persistChanges();
  backend.isAway = false;
  Object.assign(rows.ann, { streak: 20, last_active_day: '2026-03-11' });
  const after = await start('ann');
  expect([after.getSettings().streak, rows.ann.streak]).toEqual([0, 0]);

  // The next one is no longer void.
  after.account.sender.noteStreakVoided();
  for (const streak of [0, 1]) {
    await after._dispatchSettingsUpdate({ streak });
    await aMinute();
  }
  expect((await start('ann')).getSettings().streak).toBe(1);
});

it('counts on from the streak of another device that was awake while this one slept offline', async () => {
  const rows = { ann: { ...UTC, streak: 7, last_active_day: '2026-03-09', blocks_left: 5 } };
  const { backend, clock, start } = aComputer(rows);
  const manager = await start('ann');
  backend.isAway = true;
  for (let day = 10; day <= 12; day++) {
    await manager.getCommandRouter().dispatch({ type: 'DAY_ROLLOVER' });
    manager.account.sync.noteAbsence();
    if (day < 12) clock.set(clock.now() + ONE_DAY_MS);
  }
  expect(manager.getSettings()).toMatchObject({ streak: 8, last_active_day: '2026-03-12' });
  // It has counted the 10th, and began the 11th.
  Object.assign(rows.ann, { streak: 9, last_active_day: '2026-03-11' });
  backend.isAway = false;
  await manager.account.retryFailed();
  expect(manager.getSettings().streak).toBe(10);
});

it('changes one of the phrases that stand for none, also in an outage', async () => {
  const { backend, start, aMinute } = aComputer({ ann: { ...UTC, unlock_phrases: [] } });
  const manager = await start('ann');
  const [first, ...others] = manager.getSettings().unlock_phrases;
  const unlock_phrases = [...others, 'I finish this page first'];
  backend.isAway = true;
  await manager._dispatchSettingsUpdate({ unlock_phrases });
  await manager.persistChanges();
  backend.isAway = false;
  const after = await start('ann');
  expect(after.getSettings().unlock_phrases).toEqual(unlock_phrases);
  await aMinute();
  expect(backend.rows.ann.unlock_phrases).toEqual(unlock_phrases);
  expect(unlock_phrases).not.toContain(first);
});

it('keeps the one phrase that is left, although so few are shown as the standard ones', async () => {
  const { backend, start, aMinute } = aComputer({ ann: { ...UTC, unlock_phrases: [] } });
  const manager = await start('ann');
  const phrase = 'I finish this page first';
  for (const unlock_phrases of [[...manager.getSettings().unlock_phrases, phrase], [phrase]]) {
    await manager._dispatchSettingsUpdate({ unlock_phrases });
    await aMinute();
  }
  expect([manager.getSettings().unlock_phrases, backend.rows.ann.unlock_phrases]).toEqual([
    [phrase],
    [phrase],
  ]);
});

it('goes on with the changes that an earlier version stored, whose whole lists remove nothing', async () => {
  const { manager } = await runningManager();
  const { unsent } = manager.account.sync;
  unsent.restore({
    ann: {
      changed: { static_block_list: ['chess'], daily_quota: 3 },
      added: { website_allowlist: ['a.example'] },
    },
  });
  const row = { static_block_list: ['mail'], website_allowlist: ['b.example'] };
  expect(unsent.over('ann', row)).toEqual({
    static_block_list: ['mail', 'chess'],
    daily_quota: 3,
    website_allowlist: ['b.example', 'a.example'],
  });
});
