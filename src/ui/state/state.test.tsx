import { act, renderHook, waitFor } from '@testing-library/react';
import { useLayoutEffect } from 'react';
import { expect, it, vi } from 'vitest';
import type { TimelinePart } from '../../bridge/channels/blocking.ts';
import type { TeamsState } from '../../bridge/channels/teams.ts';
import type { StatsEvent } from '../../bridge/statsEvents.ts';
import type { TaskEventRow } from '../../bridge/storeRows.ts';
import { drawInApp, pass, withStandIn } from '../testing/testPage.tsx';
import { aRow } from '../timeline/testing/testRows.ts';
import { useApp, useAuthState } from './AppProvider.tsx';
import { useAuth } from './useAuth.ts';
import { useBlocker } from './useBlocker.ts';
import { useSchedules } from './useSchedules.ts';
import { useSettings } from './useSettings.ts';
import { useSettingsCopy } from './useSettingsCopy.ts';
import { applyTaskEvent, TASK_SNAPSHOT_POLL_MS, useTaskEvents } from './useTaskEvents.ts';
import { mergeTeamRoles, readerTeams } from './useTeamOwner.ts';

const storedRow = (id: string, minute = 10, more = {}) =>
  aRow(id, `09:${minute}`, '10:00', { id, ...more }) as TaskEventRow;

const settled = async <T,>(hook: () => T) => {
  const { result } = renderHook(hook);
  await act(async () => undefined);
  return result;
};

it.each<{ event: StatsEvent; ids: string }>([
  { event: { kind: 'task_inserted', row: storedRow('b', 20, { title: 'renamed' }) }, ids: 'c b a' },
  { event: { kind: 'task_inserted', row: storedRow('new') }, ids: 'new c b a' },
  { event: { kind: 'task_removed', id: 'b' }, ids: 'c a' },
  { event: { kind: 'cleared' }, ids: '' },
  {
    event: { kind: 'tasks_tail_replaced', rows: [storedRow('a'), storedRow('d', 40, { settled: 0 })] },
    ids: 'd b a',
  },
  { event: { kind: 'tasks_tail_replaced', rows: [storedRow('d', 15, { settled: 0 })] }, ids: 'b d a' },
])('changes the rows as $event.kind says', ({ event, ids }) => {
  const rows = [storedRow('c', 30, { settled: 0 }), storedRow('b', 20), storedRow('a')];
  expect(
    applyTaskEvent(rows, event)
      .map(({ id }) => id)
      .join(' '),
  ).toBe(ids);
});

it('replaces one tail after another, however far back each reaches', () => {
  const open = (id: string, minute: number) => storedRow(id, minute, { settled: 0 });
  const tails = [[open('x', 35)], [storedRow('b', 20), open('y', 15)], [open('z', 40)], []];
  let rows = [storedRow('c', 30), storedRow('b', 20), storedRow('a')];
  const seen = tails.map((tail) => {
    rows = applyTaskEvent(rows, { kind: 'tasks_tail_replaced', rows: tail });
    return rows.map(({ id }) => id).join('');
  });
  expect(seen).toEqual(['xcba', 'cbya', 'zcba', 'cba']);
});

it('never shows the rows of one person to the next', async () => {
  const snapshots: ((snapshot: unknown) => void)[] = [];
  withStandIn({ 'stats:getSnapshot': () => new Promise((answer) => snapshots.push(answer)) });
  const seen: string[] = [];
  const { rerender } = renderHook(
    ({ userId }) => {
      const { tasks } = useTaskEvents(userId);
      useLayoutEffect(() => void seen.push(`${userId}: ${tasks.map(({ id }) => id)}`));
    },
    { initialProps: { userId: 'ada' } },
  );
  const answer = (index: number, userId: string, id: string) =>
    act(async () => snapshots[index]({ userId, isPrimed: true, taskEvents: [storedRow(id)] }));
  await answer(0, 'ada', 'hers');
  rerender({ userId: 'ben' });
  await answer(1, 'ada', 'hers, late');
  rerender({ userId: 'cem' });
  await answer(2, 'cem', 'his');
  expect(new Set(seen)).toEqual(new Set(['ada: ', 'ada: hers', 'ben: ', 'cem: ', 'cem: his']));
});

it('reads today first and the older rows in parts, and later only what it hasn’t heard of', async () => {
  const rows = ['e', 'd', 'c', 'b', 'a'].map((id, index) => storedRow(id, 50 - index * 10));
  let revision = 7;
  const { push, sent } = withStandIn({
    'stats:getSnapshot': ({ before, revision: known }: TimelinePart = {}) => {
      if (known === revision) return { isPrimed: true, isUnchanged: true };
      const from = before ? rows.findIndex((row) => row.occurred_at < before) : 0;
      const taskEvents = rows.slice(from, from + 2);
      const since = taskEvents.at(-1)?.occurred_at;
      return { userId: 'ada', isPrimed: true, taskEvents, since, revision, hasOlder: from + 2 < rows.length };
    },
  });
  const result = await settled(() => useTaskEvents('ada'));
  const shown = () => result.current.tasks.map(({ id }) => id).join('');
  expect([shown(), result.current.primed]).toEqual(['ed', false]);
  await waitFor(() => expect(result.current.primed).toBe(true));
  expect([shown(), sent('stats:getSnapshot').length]).toEqual(['edcba', 3]);
  const show = () => act(async () => void document.dispatchEvent(new Event('visibilitychange')));

  revision += 1;
  await push('stats:event', { kind: 'task_removed', id: rows.splice(2, 1)[0].id });
  await show();
  expect([shown(), sent('stats:getSnapshot').length]).toEqual(['edba', 4]);
  // A push that never arrived.
  revision += 1;
  rows.unshift(storedRow('f', 55));
  await show();
  await waitFor(() => expect(result.current.primed).toBe(true));
  expect([shown(), sent('stats:getSnapshot').length]).toEqual(['fedba', 7]);
});

it('shows no settings of one person to the next while theirs are on the way', async () => {
  const answers: ((stored: object) => void)[] = [];
  const { push } = withStandIn({ 'settings:get': () => new Promise((answer) => answers.push(answer)) });
  const result = await settled(() => useSettingsCopy(undefined, 'ada'));
  await act(async () => answers[0]({ static_block_list: ['chess'] }));
  await push('auth:stateChange', { user: { id: 'ada' } });
  expect(result.current.isLoading).toBe(false);
  await push('auth:stateChange', { user: { id: 'ben' } });
  expect(result.current.isLoading).toBe(true);
  await act(async () => answers[2]({ static_block_list: [] }));
  expect(result.current).toMatchObject({ isLoading: false, settings: { static_block_list: [] } });
});

it('asks for the rows until the cache is primed, and says when they could not be read', async () => {
  vi.useFakeTimers();
  const answers = [
    () => ({ isPrimed: false, taskEvents: [] }),
    () => Promise.reject(new Error('locked')),
    () => ({ isPrimed: true, taskEvents: [storedRow('a')] }),
  ];
  const { sent } = withStandIn({ 'stats:getSnapshot': () => answers.shift()?.() });
  const result = await settled(() => useTaskEvents('ada'));
  await pass(TASK_SNAPSHOT_POLL_MS);
  expect(result.current).toMatchObject({ failed: true, primed: false, tasks: [] });
  for (let minute = 0; minute < 5; minute++) await pass(TASK_SNAPSHOT_POLL_MS);
  expect(result.current).toMatchObject({ failed: false, primed: true, tasks: [{ id: 'a' }] });
  expect(sent('stats:getSnapshot')).toHaveLength(3);
  expect(sent('diagnostics:logError')).toMatchObject([
    [{ evt: 'renderer_snapshot_failed', props: { message: 'locked' } }],
  ]);
});

it('asks to sign in again where the session died, until a new one comes', async () => {
  vi.useFakeTimers();
  const { push } = withStandIn({ 'auth:isSessionDead': true, 'auth:getSessionDeadInfo': { since: 7 } });
  const result = await settled(useAuth);
  expect(result.current).toMatchObject({
    isAuthenticated: true,
    showAuthModal: true,
    sessionDeadInfo: { email: 'mira@example.com', since: 7 },
  });
  const afterwards = vi.fn();
  result.current.setPendingPostAuthAction(afterwards);
  await push('auth:stateChange', { user: { id: 'sample-user' } });
  await push('auth:stateChange', { user: { id: 'sample-user' } });
  expect(result.current).toMatchObject({ showAuthModal: false, sessionDeadInfo: null });
  await pass(500);
  expect(afterwards).toHaveBeenCalledOnce();
  await push('auth:stateChange', null);
  expect(result.current).toMatchObject({ isAuthenticated: false, user: null, showAuthModal: true });
});

it('forgets a person at once, whatever is still answered about them', async () => {
  const answers: ((user: unknown) => void)[] = [];
  const { push } = withStandIn({
    'auth:getCurrentUser': () => new Promise((answer) => answers.push(answer)),
  });
  const result = await settled(useAuth);
  await act(async () => answers[0]({ id: 'ada' }));
  await push('auth:stateChange', { user: { id: 'ben' } });
  expect(result.current.user).toEqual({ id: 'ben' });
  await push('auth:stateChange', null);
  await act(async () => answers[1]({ id: 'ben' }));
  expect(result.current.user).toBeNull();
});

it('takes what a settings push holds, and reads again once after a burst of empty ones', async () => {
  vi.useFakeTimers();
  const { push, sent } = withStandIn({ 'settings:get': { theme: '', enabled: false, timezone: 'UTC' } });
  const result = await settled(() => useSettings(useSettingsCopy()));
  expect(result.current.settings).toMatchObject({ theme: 'dark', enabled: false, blocker_mode: 'strict' });
  await push('settings-changed', { theme: 'light' });
  expect(result.current.settings).toMatchObject({ theme: 'light', timezone: 'UTC' });
  for (let count = 0; count < 3; count++) await push('settings-changed');
  await pass(100);
  expect(sent('settings:get')).toHaveLength(2);

  await act(() => result.current.updateSettings({ theme: 'light', _source: 'test' }));
  expect(result.current.settings).not.toHaveProperty('_source');
});

function Reader({ use }: { use: () => unknown }) {
  use();
  return null;
}

it('reads the settings once for all slices, and draws a reader only for its own slice', async () => {
  vi.useFakeTimers();
  const { push, sent } = withStandIn();
  const drawnForAccount = vi.fn(useAuthState);
  const drawnForAll = vi.fn(useApp);
  await drawInApp(
    <>
      <Reader use={drawnForAccount} />
      <Reader use={drawnForAll} />
    </>,
  );
  drawnForAccount.mockClear();
  await push('stats:event', { kind: 'task_inserted', row: storedRow('new') });
  await push('settings-changed', {
    theme: 'light',
    streak: 3,
    enabled: false,
    website_allowlist: ['a.example'],
  });
  await pass(1000);
  expect(drawnForAll.mock.results.at(-1)?.value).toMatchObject({
    taskEvents: { tasks: [{ id: 'new' }] },
    personalization: { theme: 'light' },
    analytics: { metrics: { streak: 3 } },
    blocker: { isEnabled: false },
    appLists: { websiteAllowlist: ['a.example'] },
  });
  expect(drawnForAccount).not.toHaveBeenCalled();
  expect(sent('settings:get')).toHaveLength(1);
});

it('keeps a change that overtook a read of the settings', async () => {
  let answer = (_settings: unknown) => {};
  const { push } = withStandIn({ 'settings:get': () => new Promise((resolve) => (answer = resolve)) });
  const result = await settled(useSettingsCopy);
  await push('settings-changed', { theme: 'light' });
  await act(async () => answer({ theme: 'dark', timezone: 'UTC' }));
  expect(result.current.settings).toMatchObject({ theme: 'light', timezone: 'UTC' });
});

it('takes friendly mode as soon as notifications were allowed', async () => {
  let allowed = false;
  const { sent } = withStandIn({ 'notification:checkSupport': () => allowed });
  const result = await settled(() => useBlocker(useSettingsCopy()));
  await act(() => expect(result.current.setBlockerMode('friendly')).rejects.toThrow('notification support'));
  expect(result.current.blockerMode).toBe('strict');
  allowed = true;
  await act(() => result.current.setBlockerMode('friendly'));
  expect(result.current.blockerMode).toBe('friendly');
  expect(sent('settings:update')).toEqual([[{ blocker_mode: 'friendly' }]]);
});

it.each([
  [{ startTime: 1440, endTime: 1440, days: ['Mon'] }, 'Invalid start time'],
  [{ startTime: 540, endTime: 1441, days: ['Mon'] }, 'Invalid end time'],
  [{ startTime: 540, endTime: 1020, days: [] }, 'At least one day must be selected'],
  [{ startTime: 540, endTime: 1440, days: ['Mon'] }, undefined],
])('judges the schedule %j: %s', async (schedule, refusal) => {
  withStandIn();
  const { current } = await settled(() => useSchedules(useSettingsCopy()));
  const given = act(() => current.setSchedule(schedule));
  await (refusal ? expect(given).rejects.toThrow(refusal) : given);
});

it('gives a team one entry with every role in it', () => {
  const entries = mergeTeamRoles({
    owned: [{ team_id: 'a', name: 'A', keyHealth: 'stale' }],
    managed: [
      { team_id: 'a', name: 'other name', status: 'active', keyHealth: 'ok' },
      { team_id: 'b', name: 'B', status: 'accepted' },
    ],
    memberships: [{ team_id: 'b', name: 'B' }],
  } as TeamsState);
  expect(entries).toMatchObject([
    { name: 'A', roles: ['owner', 'manager'], keyHealth: 'stale', reader: true },
    { name: 'B', roles: ['manager', 'member'], reader: false },
  ]);
  expect(readerTeams(entries).map(({ team_id }) => team_id)).toEqual(['a']);
});
