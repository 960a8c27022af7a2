import { ONE_MINUTE_MS, type Settings } from '@workmosaic/shared';
import { expect, it, onTestFinished, vi } from 'vitest';
import { aRow, aTimeline } from '../stats/testing/aTimeline.ts';
import { failReads } from '../storage/testing/failReads.ts';
import { JumpingClock } from '../utils/testing/jumpingClock.ts';
import { DailyEmailSender } from './dailyEmailSender.ts';
import { buildRecap } from './recap.ts';

function aDesk({ minutes = 30, isReady = true } = {}) {
  const { taskEventStore, authManager, state, userDataDir } = aTimeline([aRow('Plan', '09:00', minutes)]);
  const finish = () => taskEventStore.markDoneDay('ada', '2026-03-10');
  if (isReady) finish();
  const settings: Partial<Settings> = {
    timezone: 'UTC',
    daily_email_enabled: true,
    daily_email_time: '7:30',
  };
  const clock = new JumpingClock(state.nowMs);
  const call = vi.fn(async (_name: string, _args: object, _token: string) => {});
  const onChange = vi.fn((_listener: (change: { changes: Partial<Settings> }) => void) => () => {});
  const start = () =>
    new DailyEmailSender({
      settingsManager: {
        getSettings: () => settings,
        onChange,
        account: { whenTransitionSettled: async () => {}, needsTransition: (userId) => userId !== 'ada' },
      },
      authManager,
      userDataDir,
      getTaskEventStore: () => taskEventStore,
      sendable: {
        get version() {
          return JSON.stringify(settings.tracking_excluded_sites);
        },
      },
      clock,
      callProcedure: call,
    });
  const sender = start();
  const change = (changes: Partial<Settings>) => {
    Object.assign(settings, changes);
    onChange.mock.lastCall?.[0]({ changes });
  };
  return {
    sender,
    start,
    taskEventStore,
    call,
    authManager,
    state,
    finish,
    called: () => call.mock.calls.map(([name]) => name),
    live: (count: number) => clock.advanceTo(clock.now() + count * ONE_MINUTE_MS),
    turnOff: () => change({ daily_email_enabled: false }),
    change,
  };
}

it('stages yesterday once its list is final, and again at each tick until it is stopped', async () => {
  const { sender, call, finish, live } = aDesk({ isReady: false });
  sender.start();
  await live(2);
  expect(call).not.toHaveBeenCalled();
  finish();
  await live(1);
  const day = {
    p_local_date: '2026-03-10',
    p_tz: 'UTC',
    p_send_time: '07:30',
    p_blocks: [{ title: 'Plan' }],
  };
  expect(call.mock.calls).toMatchObject([['stage_daily_email', day, 'token of ada']]);
  await live(12);
  sender.stop();
  await live(60);
  expect(call).toHaveBeenCalledTimes(2);
});

it('stages no recap whose list can’t be read for a moment', async () => {
  const { sender, called } = aDesk();
  failReads(/FROM done_entries/, { first: 2 });
  await sender.checkAndStage();
  expect(called()).toEqual([]);
  await sender.checkAndStage();
  expect(called()).toEqual(['stage_daily_email']);
});

it('leaves a thin day out', async () => {
  const { sender, called } = aDesk({ minutes: 29 });
  await sender.checkAndStage();
  expect([called(), await sender.sendNow()]).toEqual([[], { success: false, error: 'no_blocks' }]);
});

it.each([
  ['{"sent":true}', { success: true, sent: true }],
  ['{}', { success: false, error: 'send_failed' }],
])('takes %s for what it is when the mail is sent at once', async (body, outcome) => {
  vi.stubGlobal('fetch', async () => new Response(body));
  onTestFinished(() => void vi.unstubAllGlobals());
  expect(await aDesk().sender.sendNow()).toEqual(outcome);
});

it('unstages right behind the call that is under way, and stages no more', async () => {
  const { sender, call, called, live, turnOff } = aDesk();
  let land = () => {};
  call.mockImplementationOnce(() => new Promise((resolve) => (land = resolve)));
  sender.start();
  await live(0);
  turnOff();
  await live(0);
  expect(called()).toEqual(['stage_daily_email']);
  land();
  for (const minutes of [0, 30]) {
    await live(minutes);
    expect(called()).toEqual(['stage_daily_email', 'unstage_daily_email']);
  }
});

it('takes back what it could not, also after a restart, until the day is staged again', async () => {
  const { sender, start, call, called, live, turnOff, change } = aDesk();
  sender.start();
  await live(0);
  call.mockRejectedValue(new Error('offline'));
  turnOff();
  await live(1.5);
  expect(called()).toEqual(['stage_daily_email', 'unstage_daily_email', 'unstage_daily_email']);
  sender.stop();
  call.mockReset();
  const next = start();
  next.start();
  await live(60);
  expect(call.mock.calls).toEqual([['unstage_daily_email', { p_local_date: '2026-03-10' }, 'token of ada']]);
  change({ daily_email_enabled: true });
  await live(15);
  expect(called().slice(1)).toEqual(['stage_daily_email']);
  next.stop();
});

it('takes back a recap of which nothing was left while the program was off', async () => {
  const { sender, start, called, taskEventStore, live } = aDesk();
  await sender.checkAndStage();
  taskEventStore.deleteForUserDates('ada', ['2026-03-10']);
  const next = start();
  next.start();
  await live(60);
  next.stop();
  expect(called()).toEqual(['stage_daily_email', 'unstage_daily_email']);
});

it('takes back the recap of a day that goes on after a landing in the west', async () => {
  const { sender, call, live, change, taskEventStore } = aDesk();
  const p_local_date = '2026-03-09';
  taskEventStore.insert(aRow('Before', '09:00', 40, { local_date: p_local_date }));
  taskEventStore.markDoneDay('ada', p_local_date);
  sender.start();
  await live(0);
  change({ timezone: 'Pacific/Honolulu' });
  await live(3);
  sender.stop();
  expect(call.mock.calls.map(([name, args]) => [name, args])).toMatchObject([
    ['stage_daily_email', { p_local_date: '2026-03-10' }],
    ['unstage_daily_email', { p_local_date: '2026-03-10' }],
    ['stage_daily_email', { p_local_date }],
  ]);
});

it('stages again at once what was read before the last of several exclusions, or is due at another time', async () => {
  const { sender, call, called, live, change } = aDesk();
  sender.start();
  await live(0);
  let land = () => {};
  call.mockImplementationOnce(() => new Promise((resolve) => (land = resolve)));
  change({ tracking_excluded_sites: ['a.example'] });
  await live(0);
  change({ tracking_excluded_sites: ['a.example', 'b.example'] });
  land();
  await live(0);
  expect(called()).toHaveLength(3);

  call.mockRejectedValueOnce(new Error('offline'));
  change({ tracking_excluded_sites: [] });
  await live(1.5);
  expect(called()).toHaveLength(5);
  change({ daily_email_time: '11:30' });
  await live(0);
  expect(call.mock.lastCall?.[1]).toMatchObject({ p_send_time: '11:30' });
  sender.stop();
});

it.each(['turns it off', 'makes way for another'])(
  'sends nothing when the person %s during the wait for a token',
  async (what) => {
    const { sender, authManager, state, called, turnOff } = aDesk();
    authManager.ensureValidToken = async () => {
      if (what === 'turns it off') turnOff();
      else state.userId = 'bea';
      return true;
    };
    await sender.checkAndStage();
    expect(called()).toEqual([]);
  },
);

it('orders the recap by the day, other work last, and keeps what was typed out of it', () => {
  const entry = (session_id: string, thread_label: string, title: string, time?: string) => {
    const evidence = [
      { time, text: 'typed', surface_type: 'web' as const, surface_identity: 'https://a.example/1' },
    ];
    return { session_id, thread_label, kind: 'done', title, evidence };
  };
  const entries = [
    entry('none', '(no block on this day)', `${'x'.repeat(299)}😀`, '08:00'),
    entry('Plan', 'Plan', 'No time'),
    entry('Plan', 'Plan', 'Late', '15:00'),
    entry('Code', 'Code', 'Early', '10:00'),
    entry('Empty', 'Empty', ''),
  ];
  const { threads } = buildRecap(entries, [aRow('Plan', '09:00', 20), aRow('Plan', '15:00', 5)]);
  expect(
    threads.map(({ label, minutes, entries }) => [label, minutes, ...entries.map(({ title }) => title)]),
  ).toEqual([
    ['Code', 0, 'Early'],
    ['Plan', 25, 'Late', 'No time'],
    ['Other work', null, 'x'.repeat(299)],
  ]);
  expect(threads[0].entries).toEqual([
    { kind: 'done', title: 'Early', at: '10:00', link: 'https://a.example/1' },
  ]);
});
