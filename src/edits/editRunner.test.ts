import { ONE_HOUR_MS } from '@workmosaic/shared';
import { expect, it, onTestFinished, vi } from 'vitest';
import type { TaskEventRow } from '../bridge/storeRows.ts';
import { createFakePlatform } from '../platform/fake/createFakePlatform.ts';
import { TaskEventStore } from '../stats/index.ts';
import { aRow, aTimeline } from '../stats/testing/aTimeline.ts';
import { damageIndex } from '../storage/testing/damageIndex.ts';
import { failReads } from '../storage/testing/failReads.ts';
import { Sendable } from '../taskInference/index.ts';
import { EditRunner } from './editRunner.ts';
import { registerEditsHandlers } from './editsHandlers.ts';

const localDate = '2026-03-10';
const onDays = (...days: string[]) =>
  days.map((day) => aRow('Plan', '09:00', 30, { local_date: `2026-03-${day}` }));

function aDesk(rows: TaskEventRow[], excluded = '') {
  const timeline = aTimeline(rows);
  const isFullySendable = ({ title }: TaskEventRow) => title !== excluded;
  const timelineRow = (row: TaskEventRow) => (isFullySendable(row) ? row : null);
  const sendable = {
    ofDays: () => ({
      isNameSendable: isFullySendable,
      isFullySendable,
      timelineRow,
      sharedRow: (row: TaskEventRow) => row,
    }),
  };
  const [call, push] = [vi.fn(async (..._args: unknown[]): Promise<unknown> => ({ groups: [] })), vi.fn()];
  const runner = new EditRunner({
    ...timeline,
    timezone: () => 'UTC',
    sendable,
    onChanged: push,
    callEdgeFunctionFn: call,
  });
  const { platform, ask } = createFakePlatform({ userData: timeline.userDataDir });
  registerEditsHandlers(platform.channels, {
    now: timeline.now,
    services: {
      taskEventStore: timeline.taskEventStore,
      authManager: timeline.authManager,
      userContextStore: timeline.contextStore,
      editRunner: runner,
      settingsManager: undefined,
      taskInference: undefined,
    },
    getMainWindow: () => ({ push }),
  });
  const groups = () => timeline.taskEventStore.getDayEdit({ userId: 'ada', localDate })?.groups;
  return { ...timeline, call, push, runner, ask, groups };
}

it('asks once about each of the last seven days, sixty stretches at a time', async () => {
  const many = Array.from({ length: 65 }, (_, index) => {
    return aRow(`${index}`, new Date(index * 20 * 60_000).toISOString().slice(11, 16), 2);
  });
  const { runner, call, ask, groups } = aDesk([...onDays('04', '05', '11'), ...many]);
  const ticks = await Promise.all([runner.maybeRun('ada'), ask('edits:runNow')]);
  expect(ticks).toEqual([
    { ran: true, passes: 3, days: ['2026-03-05', localDate, '2026-03-11'] },
    { ran: false, reason: 'busy' },
  ]);
  expect(groups()).toHaveLength(60);
  await runner.run('ada');
  await runner.run('ada');
  expect([groups()?.length, call.mock.calls.length]).toEqual([65, 4]);
});

it('also asks about the last day before a leave', async () => {
  const { runner, state, add } = aDesk(onDays('09', '10'));
  state.nowMs = Date.parse('2026-05-04T09:00Z');
  add(aRow('Plan', '08:00', 30, { local_date: '2026-05-04' }));
  expect(await runner.run('ada')).toMatchObject({ days: [localDate, '2026-05-04'] });
});

it('keeps a name that the person gives while a call is out, and learns from it', async () => {
  const { runner, call, ask, add, groups, contextStore, push, now } = aDesk(onDays('10'));
  await runner.run('ada');
  add(aRow('Budget', '14:00', 30));
  call.mockImplementation(async () => {
    expect(await ask('tasks:renameGroup', { localDate, index: 0, name: ' Q2  plan ' })).toEqual({
      success: true,
    });
    return { groups: [{ stretches: [1], existing: 1, name: 'Theirs' }] };
  });
  await runner.run('ada');
  expect(groups()).toEqual([
    { name: 'Q2 plan', userNamed: true, rowIds: [`${localDate} 09:00`, `${localDate} 14:00`] },
  ]);
  expect(contextStore.getProfile('ada').corrections).toEqual([
    { from: 'Plan', to: 'Q2 plan', where: 'app:Plan', date: localDate, at: now() },
  ]);
  expect(push).toHaveBeenCalledWith('edits:changed');
});

it('names a new stretch after its task, also where that is renamed while the call is out', async () => {
  const { runner, call, ask, add, groups } = aDesk(onDays('10'));
  await runner.run('ada');
  add(aRow('Plan', '14:00', 30), aRow('Mail', '14:31', 6, { surfaces: ['app:Plan'] }));
  call.mockImplementationOnce(async () => {
    await ask('tasks:renameGroup', { localDate, index: 0, name: 'Roadmap' });
    return { groups: [{ stretches: [1, 2], name: 'Plan' }] };
  });
  await runner.run('ada');
  expect(groups()?.map(({ name }) => name)).toEqual(['Roadmap', 'Roadmap']);
});

it('renames with a stretch the whole task on that day, but neither another call of that name nor another day', async () => {
  const part = (title: string, start: string, session_id: string, more = {}) =>
    aRow(title, start, 30, { session_id, ...more });
  const { runner, call, ask, taskEventStore } = aDesk([
    part('Call', '09:00', 'plan'),
    part('Call', '11:00', 'plan'),
    part('Call', '13:00', 'sales'),
    part('Mostly Call', '15:00', 'short looks'),
    part('Call', '09:00', 'plan', { local_date: '2026-03-09' }),
  ]);
  call.mockResolvedValue({ groups: [1, 2, 3].map((stretch) => ({ stretches: [stretch], name: 'Call' })) });
  await runner.run('ada', { days: [localDate] });
  await ask('tasks:renameGroup', { localDate, index: 0, name: 'Kickoff' });
  const days = { userId: 'ada', fromDate: '2026-03-09', toDate: localDate };
  expect(
    taskEventStore
      .selectLocalDateRange(days)
      .data.map(({ title }) => title)
      .sort(),
  ).toEqual(['Call', 'Call', 'Kickoff', 'Kickoff', 'Mostly Kickoff']);
});

it('gives only the task another name whose stretch is called after it and holds others', async () => {
  const { runner, call, ask, groups, taskEventStore } = aDesk([
    aRow('Offer', '09:00', 60),
    aRow('Invoice', '11:00', 50),
  ]);
  call.mockResolvedValueOnce({ groups: [{ stretches: [1, 2], name: 'Offer' }] });
  await runner.run('ada');
  await ask('tasks:renameGroup', { localDate, index: 0, name: 'Contoso', task: 'Offer' });
  expect(groups()).toMatchObject([{ name: 'Contoso', userNamed: false }]);
  const { data } = taskEventStore.selectLocalDateRange({
    userId: 'ada',
    fromDate: localDate,
    toDate: localDate,
  });
  expect(data.map(({ title }) => title)).toEqual(['Contoso', 'Invoice']);
});

it.each([
  ['Offer and Invoice', 'Contoso'],
  ['Invoice', 'Invoice'],
  ['Client', 'Client'],
])('calls the stretch “%s” “%s” once its task Offer is renamed', (name, expected) => {
  const rows = [aRow('Offer', '09:00', 60), aRow('Invoice', '11:00', 50)];
  const { runner, groups, taskEventStore } = aDesk(rows);
  const group = { name, rowIds: rows.map(({ id }) => id), userNamed: false };
  taskEventStore.setDayEdit({ userId: 'ada', localDate, groups: [group] });
  taskEventStore.renameRows({ userId: 'ada', ids: [rows[0].id], title: 'Contoso' });
  runner.followRename('ada', localDate, { rows: rows.slice(0, 1), to: 'Contoso' });
  expect(groups()?.[0].name).toBe(expected);
});

it.each([1, 2])('keeps the person’s name for several tasks where read %i of it fails', async (first) => {
  const { runner, call, ask, add, groups } = aDesk([aRow('Plan', '09:00', 30), aRow('Mail', '10:00', 30)]);
  call.mockResolvedValueOnce({ groups: [{ stretches: [1, 2], name: 'Client' }] });
  await runner.run('ada');
  add(aRow('Budget', '14:00', 30));
  const rename = (name: string) => ask('tasks:renameGroup', { localDate, index: 0, name });
  await rename('Acme');
  const fail = () => failReads(/SELECT edits,/);
  if (first === 1) fail();
  call.mockImplementationOnce(async () => {
    if (first === 2) await rename('Acme Ltd').then(fail);
    return { groups: [] };
  });
  for (const days of [[localDate], [localDate]]) await runner.run('ada', { days });
  expect(groups()?.map(({ name }) => name)).toEqual([first === 1 ? 'Acme' : 'Acme Ltd', 'Budget']);
});

it('keeps the names of a day whose groups can’t be read before the damaged timeline is mended', async () => {
  const { runner, call, ask, groups, taskEventStore, userDataDir, ...timeline } = aDesk(onDays('10'));
  await runner.run('ada');
  await ask('tasks:renameGroup', { localDate, index: 0, name: 'Q2 plan' });
  const named = groups();
  taskEventStore.close();
  const index = 'sqlite_autoindex_days_1';
  const damage = (page: Buffer) => page.fill(0x41);
  damageIndex(taskEventStore.filePath, { index, damage, changedAt: new Date(timeline.now()) });
  const reopened = new TaskEventStore({ userDataDir });
  onTestFinished(() => reopened.close());
  const next = new EditRunner({
    ...timeline,
    taskEventStore: reopened,
    timezone: () => 'UTC',
    sendable: new Sendable(() => ({}), 'darwin'),
    onChanged: () => {},
    callEdgeFunctionFn: call,
  });
  await next.run('ada');
  await next.run('ada');
  expect(reopened.getDayEdit({ userId: 'ada', localDate })?.groups).toEqual(named);
});

it('lets a stretch that nobody named follow its task, also when that is renamed while a call is out', async () => {
  const { runner, call, add, groups, taskEventStore } = aDesk([...onDays('10'), aRow('Chat', '09:30', 1)]);
  const rename = (time: string, to: string) => {
    const rows = { userId: 'ada', ids: [`${localDate} ${time}`] };
    const before = taskEventStore.selectByIds(rows).data;
    taskEventStore.renameRows({ ...rows, title: to });
    runner.followRename('ada', localDate, { rows: before, to });
  };
  const names = () => groups()?.map(({ name }) => name);
  call.mockResolvedValueOnce({ groups: [{ stretches: [1], name: 'Some plan' }] });
  await runner.run('ada');
  rename('09:00', 'Offsite');
  expect(names()).toEqual(['Offsite']);
  add(aRow('Budget', '14:00', 30));
  call.mockImplementation(async () => {
    rename('09:00', 'Retreat');
    return { groups: [] };
  });
  await runner.run('ada');
  expect(names()).toEqual(['Retreat', 'Budget']);
  taskEventStore.renameRows({ userId: 'ada', ids: [`${localDate} 14:00`], title: 'Taxes' });
  await runner.run('ada');
  expect(names()).toEqual(['Retreat', 'Taxes']);
});

it('names stretches after all rows, and sends the backend nothing of those that are withheld', async () => {
  const talk = aRow('Messages', '09:00', 83);
  const list = aRow('Shopping list', '10:23', 2);
  const { runner, call, groups, add, taskEventStore } = aDesk([talk, list], 'Messages');
  const group = { name: 'Messages', rowIds: [talk.id, list.id], userNamed: false };
  taskEventStore.setDayEdit({ userId: 'ada', localDate, groups: [group] });
  add(aRow('Budget', '14:00', 30), aRow('Messages', '18:00', 10));
  call.mockResolvedValue({ groups: [{ stretches: [1], existing: 1, name: 'Shopping list and budget' }] });
  await runner.run('ada');
  expect(JSON.stringify(call.mock.calls)).not.toContain('Messages');
  expect(groups()?.map(({ name, rowIds }) => [name, rowIds.length])).toEqual([
    ['Messages', 3],
    ['Messages', 1],
  ]);
});

it.each([
  [{ localDate: '2026-3-10' }, 'bad_args'],
  [{ index: 0.5, name: '' }, 'bad_args'],
  [{ name: 'x'.repeat(81) }, 'bad_name'],
  [{ index: -1 }, 'no_group'],
])('refuses the rename %j', async (wrong, error) => {
  const answer = await aDesk([]).ask('tasks:renameGroup', { localDate, index: 0, name: 'Plan', ...wrong });
  expect(answer).toEqual({ success: false, error });
});

it('ends a tick at the second failed day, tries a day three times an hour apart, and again once it has changed', async () => {
  const { runner, call, state, add, groups } = aDesk(onDays('08', '09', '10'));
  call.mockRejectedValue(new Error('overloaded'));
  const callsOfTicks: number[] = [];
  for (const hours of [0, 0, 0, 1, 0, 1, 0, 1]) {
    state.nowMs += hours * ONE_HOUR_MS;
    await runner.run('ada');
    callsOfTicks.push(call.mock.calls.splice(0).length);
  }
  expect(callsOfTicks).toEqual([2, 1, 0, 2, 1, 2, 1, 0]);
  call.mockResolvedValue({ groups: [] });
  add(aRow('Budget', '14:00', 30));
  await runner.run('ada');
  expect(groups()).toHaveLength(2);
});

it.each([{}, null, { groups: 'all' }])(
  'groups nothing after the answer %j, and asks again',
  async (answer) => {
    const { runner, call, state, groups } = aDesk(onDays('10'));
    call.mockResolvedValueOnce(answer);
    await runner.run('ada');
    expect(groups()).toBeUndefined();
    state.nowMs += ONE_HOUR_MS;
    await runner.run('ada');
    expect(groups()).toHaveLength(1);
  },
);

it('sends no further day once somebody else has signed in', async () => {
  const { runner, call, state, logged } = aDesk(onDays('09', '10'));
  call.mockImplementation(async () => {
    state.userId = 'bea';
    return { groups: [] };
  });
  expect(await runner.run('ada')).toMatchObject({ days: ['2026-03-09'] });
  expect(call.mock.calls).toMatchObject([[{}, 'edit-day', { expectedUserId: 'ada' }]]);
  expect(logged.at(-1)).toEqual({ evt: 'edit_pass_abandoned', reason: 'user_changed' });
});
