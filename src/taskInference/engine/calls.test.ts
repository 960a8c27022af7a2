import { groupBy, sumOf } from '@workmosaic/shared';
import { afterEach, expect, it } from 'vitest';
import type { LabelingArtifact } from '../inferTaskClient.ts';
import { foldCallArtifacts } from './artifacts.ts';
import type { Span } from './span.ts';
import { Desk } from './testing/desk.ts';
import { IDLE_COLLABORATORS } from './testing/idleCollaborators.ts';

let desk: Desk | null = null;
afterEach(async () => {
  await desk?.close();
  desk = null;
});

const ROOM = 'https://meet.google.com/abc-defg-hij';

it('names a call as one piece of work, whatever was looked at during it but not written', async () => {
  let holders: { name: string }[] = [];
  const audioPresence = { available: true, isAppAudible: () => false, micHolders: () => holders };
  const deltaEvidence = { ...IDLE_COLLABORATORS.deltaEvidence, typedIn: ({ app }: Span) => app !== 'Notes' };
  desk = await Desk.open({ deps: { audioPresence }, collaborators: { deltaEvidence } });
  desk.focus('Notes');
  await desk.work(3);
  desk.focus('Zoom', 'Weekly sync');
  holders = [{ name: 'Zoom' }];
  await desk.work(4);
  desk.focus('Pages');
  await desk.work(3);
  desk.focus('Notes');
  await desk.work(3);
  holders = [];
  await desk.work(4);
  await desk.wait(30);
  const call = desk.requests.flatMap(({ artifacts }) => artifacts).filter((artifact) => artifact.call);
  expect(call).toMatchObject([{ app: 'Zoom', title: 'Weekly sync' }]);
  // The microphone has to be free for a minute before the call is over.
  expect(desk.rows().map(([title, window]) => [title, window])).toEqual([
    ['Notes', '09:00:00,09:03:00'],
    ['Weekly sync', '09:03:00,09:07:00'],
    ['Pages', '09:07:00,09:10:00'],
    ['Weekly sync', '09:10:00,09:14:00'],
    ['Notes', '09:14:00,09:18:00'],
  ]);
  const inCall = desk.ledger().filter((span) => span.call_key);
  expect(new Set(inCall.map((span) => span.app))).toEqual(new Set(['Notes', 'Zoom']));
});

it('tells nothing of a meeting in a browser that is excluded by now', async () => {
  const micHolders = () => [{ name: 'Google Chrome' }];
  desk = await Desk.open({
    deps: { audioPresence: { available: true, isAppAudible: () => false, micHolders } },
  });
  await desk.browse(ROOM, 5, { title: 'Meet - Therapy' });
  desk.focus('Notes', 'Shopping');
  await desk.work(5);
  desk.change({ tracking_excluded_apps: ['Chrome'] });
  await desk.work(40);
  desk.focus('Mail');
  await desk.work(6);
  await desk.wait(30);
  const told = desk.requests.flatMap(({ artifacts }) => artifacts);
  expect(told.map(({ app }) => app)).toContain('Notes');
  expect(told.filter((artifact) => artifact.call)).toEqual([]);
});

it('notes nothing of a call in an application that is excluded', async () => {
  const micHolders = () => [{ name: 'zoom.us' }];
  desk = await Desk.open({
    settings: { tracking_excluded_apps: ['Zoom'] },
    deps: { audioPresence: { available: true, isAppAudible: () => false, micHolders } },
  });
  desk.focus('Notes');
  await desk.work(10);
  await desk.restart();
  expect(desk.ledger().map(({ app, call_key }) => [app, call_key])).toEqual([['Notes', undefined]]);
});

/** An application that is used in calls and otherwise, with what its window shows. */
async function openTeams(): Promise<{ title: string; isMicrophoneTaken?: boolean }> {
  const now = { title: 'Mara', isMicrophoneTaken: false };
  const audioPresence = {
    available: true,
    isAppAudible: () => false,
    micHolders: () => (now.isMicrophoneTaken ? [{ name: 'Teams' }] : []),
  };
  desk = await Desk.open({ deps: { audioPresence, getCurrentWindowTitle: () => now.title } });
  return now;
}

it('keeps chats, the meetings that are joined from them, and a spoken message apart', async () => {
  const now = await openTeams();
  desk!.answer = (artifacts) => {
    const call = artifacts.find((artifact) => artifact.call);
    // Where somebody waited for a meeting is a part of it.
    const nameOf = ({ title }: LabelingArtifact) => (call && title === 'Lobby' ? call.title : title);
    const tasks = [...groupBy(artifacts, nameOf)];
    return { tasks: tasks.map(([label, spans]) => ({ label, span_ids: spans.map((span) => span.span_id) })) };
  };
  desk!.focus('Teams');
  for (const [title, minutes, isMicrophoneTaken] of [
    ['Lobby', 2],
    ['Sales meeting', 10, true],
    ['Mara', 6],
    ['Support meeting', 0.3],
    ['Support meeting', 10, true],
    ['Mara', 6],
    ['Mara', 0.25, true],
    ['Mara', 6],
  ] as const) {
    Object.assign(now, { title, isMicrophoneTaken });
    await desk!.work(minutes);
  }
  await desk!.wait(30);
  expect(desk!.rows().map(([title, window]) => [title, window])).toEqual([
    ['Sales meeting', '09:00:00,09:12:10'],
    ['Mara', '09:12:10,09:18:20'],
    ['Support meeting', '09:18:20,09:28:25'],
    ['Mara', '09:28:25,09:41:30'],
  ]);
});

it.each([
  { what: 'has ended', minutes: 20, askedAfter: 21, shown: 'Contract (6min); Offer (5min)' },
  { what: 'has lasted half an hour', minutes: 50, askedAfter: 30, shown: 'Offer (12.5min)' },
  {
    what: 'goes on in a pause',
    minutes: 20,
    askedAfter: 20,
    shown: 'Offer (5min); Contract (5min)',
    pauses: true,
  },
])(
  'asks about a call once it $what, and meanwhile for no other names',
  async ({ minutes, askedAfter, shown, pauses }) => {
    const now = await openTeams();
    const asked: number[] = [];
    desk!.answer = (artifacts) => {
      asked.push(Math.floor((desk!.clock.now() - startMs) / 60_000));
      return { tasks: artifacts.map(({ span_id, title }) => ({ label: title, span_ids: [span_id] })) };
    };
    desk!.focus('Notes');
    await desk!.work(2);
    const startMs = desk!.clock.now();
    Object.assign(now, { title: 'Teams call', isMicrophoneTaken: true });
    desk!.focus('Teams');
    for (const document of ['Offer', 'Contract']) {
      now.title = 'Teams call';
      desk!.focus('Teams');
      await desk!.work(minutes / 4);
      now.title = document;
      desk!.focus('Pages');
      await desk!.work(minutes / 4);
    }
    if (pauses) await desk!.until(desk!.pause());
    now.isMicrophoneTaken = false;
    await desk!.work(10);
    expect(asked).toEqual([askedAfter]);
    expect(desk!.requests[0].artifacts.find((artifact) => artifact.call)).toMatchObject({
      title: 'Teams call',
      surface_text: `Shown or consulted during the call: ${shown}`,
    });
  },
);

it('counts what is looked at during a call as the call, also before that has a name', async () => {
  Object.assign(await openTeams(), { title: 'Teams call', isMicrophoneTaken: true });
  for (const app of ['Teams', 'Pages']) {
    desk!.focus(app);
    await desk!.work(3);
  }
  const assembler = desk!.hub.getAssembler()!;
  expect(assembler.getUnnamedVisit()).toMatchObject({ surface: 'app:Teams', active_seconds: 360 });
  expect(assembler.getWaitingWork()).toEqual([]);
});

it('takes no look at a meeting, and nothing that was done right after it, for a call', async () => {
  let holders = [{ name: 'Google Chrome' }];
  const audioPresence = { available: true, isAppAudible: () => false, micHolders: () => holders };
  desk = await Desk.open({ deps: { audioPresence } });
  await desk.browse(ROOM, 0.4, { title: 'Meet – Northwind' });
  holders = [];
  for (let look = 0; look < 20; look++) {
    desk.focus(look % 2 ? 'Excel' : 'Word');
    await desk.work(0.1);
  }
  await desk.wait(30);
  expect(desk.ledger().length).toBeGreaterThan(20);
  expect(desk.ledger().filter((span) => span.call_key)).toEqual([]);
});

it.each([
  ['Zoom', 40],
  ['Pages', 27],
])('counts of a call in which somebody touches nothing with %s in front %i minutes', async (app, minutes) => {
  const micHolders = () => [{ name: 'Zoom' }];
  desk = await Desk.open({
    deps: { audioPresence: { available: true, isAppAudible: () => app === 'Zoom', micHolders } },
  });
  desk.focus(app, 'Weekly sync');
  await desk.work(26);
  await desk.wait(14);
  desk.touch();
  await desk.restart();
  expect(sumOf(desk.ledger(), (span) => span.active_seconds)).toBe(minutes * 60);
});

it('keeps two calls of one name apart', async () => {
  const now = await openTeams();
  now.title = 'Call';
  desk!.focus('Teams');
  for (const isMicrophoneTaken of [true, false, true]) {
    Object.assign(now, { isMicrophoneTaken });
    await desk!.work(isMicrophoneTaken ? 20 : 3);
  }
  now.isMicrophoneTaken = false;
  await desk!.wait(30);
  expect(desk!.rows().map(([title, window]) => [title, window])).toEqual([
    ['Call', '09:00:00,09:23:05'],
    ['Call', '09:23:05,09:44:00'],
  ]);
});

it.each([
  { what: 'another call 20 s later', pauseSec: 20, between: 'Ben', next: 'Ben', shown: 'Anna 18, Ben 18' },
  { what: 'another call 45 s later', pauseSec: 45, between: 'Teams', next: 'Ben', shown: 'Anna 19, Ben 17' },
  {
    what: 'one whose title comes late',
    pauseSec: 20,
    between: 'Anna',
    next: 'Ben',
    shown: 'Anna 19, Ben 17',
  },
  { what: 'a lost connection', pauseSec: 45, between: 'Reconnecting…', next: '(2) Anna', shown: 'Anna 36' },
  { what: 'a look at others meanwhile', pauseSec: 30, between: 'Calendar', next: 'Anna', shown: 'Anna 36' },
  {
    what: 'its small window',
    pauseSec: 20,
    between: 'Small view | Anna',
    next: 'Chat | Anna',
    shown: 'Anna 36',
  },
])('tells a call from $what', async ({ pauseSec, between, next, shown }) => {
  const now = await openTeams();
  desk!.focus('Teams');
  for (const [title, minutes, isMicrophoneTaken] of [
    ['Anna', 18, true],
    [between, pauseSec / 60, false],
    [between, 0.5, true],
    [next, 17.5, true],
  ] as const) {
    Object.assign(now, { title, isMicrophoneTaken });
    await desk!.work(minutes);
  }
  Object.assign(now, { title: 'Home', isMicrophoneTaken: false });
  await desk!.work(6);
  await desk!.wait(30);
  const rows = desk!.rows().map(([title, , seconds]) => `${title} ${Math.floor(seconds / 60)}`);
  expect(rows.join(', ')).toBe(`${shown}, Home 6`);
});

it('counts an hour of listening to a call as an hour, and nothing after it', async () => {
  const now = await openTeams();
  Object.assign(now, { title: 'Town hall', isMicrophoneTaken: true });
  desk!.focus('Microsoft Teams');
  await desk!.wait(60);
  now.isMicrophoneTaken = false;
  await desk!.wait(60);
  expect(desk!.rows().map(([title, window]) => [title, window])).toEqual([
    ['Town hall', '09:00:00,10:00:05'],
  ]);
});

it('names each call in a room that somebody always uses, but none anew after the connection was lost', async () => {
  let holders: { name: string }[] = [];
  const audioPresence = { available: true, isAppAudible: () => false, micHolders: () => holders };
  desk = await Desk.open({ deps: { audioPresence } });
  for (const [name, pause] of [
    ['Northwind', 5],
    ['Northwind again', 60],
    ['Contoso', 30],
  ] as const) {
    holders = [{ name: 'Google Chrome' }];
    await desk.browse(ROOM, 20, { title: `Meet – ${name}` });
    holders = [];
    desk.focus('Notes');
    await desk.work(5);
    await desk.wait(pause - 5);
  }
  const calls = desk.rows().filter(([title]) => title !== 'Notes');
  expect(calls.map(([title]) => title)).toEqual(['Northwind', 'Northwind', 'Contoso']);
});

const START = 1_000_000_000_000;
const aSpan = (more: Partial<Span>): Span => ({
  span_id: '1',
  user_id: 'ada',
  session_id: null,
  local_date: '2026-03-10',
  surface_type: 'app',
  surface_identity: `app:${more.app ?? 'Notes'}`,
  app: 'Notes',
  tab_id: null,
  surface_title: null,
  surface_text: null,
  first_opened_at: START,
  last_active_at: START,
  active_seconds: 60,
  media_active_seconds: 0,
  promoted: false,
  classifier_label: 'focus',
  ...more,
});

it('folds each call of a batch into one artifact where its first member stood', () => {
  const call_key = 'meet:abc-defg-hij';
  const { artifacts, callGroups } = foldCallArtifacts(
    [
      aSpan({ span_id: 'a', surface_title: 'Before' }),
      aSpan({ span_id: 'b', call_key, app: 'Slack', convo_title: 'launch', active_seconds: 90 }),
      aSpan({
        span_id: 'c',
        call_key,
        surface_type: 'web',
        surface_identity: ROOM,
        surface_title: 'Meet – Launch',
        active_seconds: 600,
      }),
      aSpan({
        span_id: 'd',
        call_key,
        surface_title: 'Budget',
        active_seconds: 30,
        first_opened_at: START + 95_000,
      }),
      aSpan({ span_id: 'e', surface_title: 'After', first_opened_at: START + 95_000 }),
    ],
    new Set(),
    START,
  );
  expect(artifacts).toEqual([
    { span_id: 'a', app: 'Notes', title: 'Before', active_seconds: 60, at_minute: 0 },
    {
      span_id: `call:${call_key}`,
      app: 'Google Meet',
      title: 'Launch',
      call: true,
      active_seconds: 720,
      at_minute: 0,
      url: ROOM,
      surface_text: 'Shown or consulted during the call: launch (1.5min); Budget (30s)',
    },
    { span_id: 'e', app: 'Notes', title: 'After', active_seconds: 60, at_minute: 1.6 },
  ]);
  expect([...callGroups.keys()]).toEqual([`call:${call_key}`]);
});

it.each([
  {
    what: 'an agent session by its prompts alone',
    span: { agent_session_key: 's1', surface_title: 'old title', surface_text: 'Fix the login' },
    artifact: { title: '', surface_text: 'Fix the login' },
  },
  {
    what: 'an agent session without prompts by its title',
    span: { agent_session_key: 's1', surface_title: 'main.ts', surface_text: 'Notes — main.ts' },
    artifact: { title: 'main.ts' },
  },
  {
    what: 'a surface by its unsent lines first',
    span: { surface_title: 'general', surface_text: 'Notes — general', _deltaText: 'you: ship it' },
    artifact: { title: 'general', surface_text: 'you: ship it' },
  },
])('describes $what', ({ span, artifact }) => {
  const { artifacts } = foldCallArtifacts([aSpan(span)], new Set(['1']), START);
  expect(artifacts).toEqual([{ span_id: '1', app: 'Notes', active_seconds: 60, at_minute: 0, ...artifact }]);
});
