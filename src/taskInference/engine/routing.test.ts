import { afterEach, describe, expect, it } from 'vitest';
import type { Span } from './span.ts';
import { Desk, type DeskOptions } from './testing/desk.ts';

let desk: Desk;
const open = async (options?: DeskOptions) => {
  desk = await Desk.open(options);
};
afterEach(() => desk.close());

const PLAN = 'https://docs.example.com/plan';
const named = () => desk.requests.flatMap(({ artifacts }) => artifacts.map(({ url, app }) => url ?? app));

describe('feeds', () => {
  it.each([
    {
      what: 'three short posts',
      visits: [
        ['/a', 0.5],
        ['/b', 0.5],
        ['/c', 0.5],
      ],
      scrolling: true,
    },
    {
      what: 'two posts',
      visits: [
        ['/a', 1],
        ['/b', 1],
      ],
      scrolling: false,
    },
    { what: 'a post that holds the person for long', visits: [['/a', 2]], scrolling: false },
    { what: 'the feed itself', visits: [['/home', 1.5]], scrolling: true },
  ] as const)('take $what for scrolling: $scrolling', async ({ visits, scrolling }) => {
    await open();
    for (const [path, minutes] of visits) await desk.browse(`https://x.com${path}`, minutes);
    await desk.wait(20);
    expect(desk.rows().map(([title]) => title === 'Scrolling X')).toEqual([scrolling]);
    expect(desk.requests).toHaveLength(scrolling ? 0 : 1);
  });

  it('never continue real work, and go on as one session through the day', async () => {
    await open();
    desk.answer = (artifacts) => ({
      tasks: [{ label: 'Research', span_ids: artifacts.map(({ span_id }) => span_id) }],
    });
    await desk.browse('https://x.com/a', 4);
    await desk.browse(PLAN, 4);
    await desk.wait(60);
    for (let bout = 0; bout < 2; bout++) {
      for (const path of ['/home', '/b', '/c']) await desk.browse(`https://x.com${path}`, 1.5);
      await desk.wait(60);
    }
    const { data } = desk.store.selectRange({ userId: 'ada', fromIso: '2000', toIso: '9999' });
    const scrolling = data.filter((row) => row.title === 'Scrolling X');
    expect(scrolling).toHaveLength(2);
    expect(new Set(scrolling.map((row) => row.session_id)).size).toBe(1);
  });
});

describe('a page that a task is bound to', () => {
  const bind = async () => {
    await open();
    await desk.browse(PLAN, 6);
    await desk.browse('https://mail.example.com/inbox', 6);
    await desk.wait(6);
    expect(named()).toEqual([PLAN, 'https://mail.example.com/inbox']);
  };

  it.each([
    { awayMin: 80, visitMin: 3, again: 0 },
    { awayMin: 100, visitMin: 1, again: 0 },
    { awayMin: 100, visitMin: 3, again: 1 },
  ])(
    'is decided anew $again times by $visitMin min after $awayMin min',
    async ({ awayMin, visitMin, again }) => {
      await bind();
      desk.sleepFor(awayMin);
      await desk.browse(PLAN, visitMin);
      await desk.wait(20);
      expect(named().slice(2)).toEqual(Array(again).fill(PLAN));
      expect(desk.rows().at(-1)![0]).toBe('plan');
    },
  );
});

it('asks again about a chat whose title cannot be read, and continues one that it can', async () => {
  let convo_title: string | null = 'Trip to Rome';
  const decorate = (span: Span) => {
    if (span.app !== 'Claude') return;
    Object.assign(span, { convo_title, surface_text: 'Where to stay?' });
  };
  await open({ collaborators: { appTextBinder: { decorate, onFocusAway: () => {}, resetCache: () => {} } } });
  const chat = async () => {
    desk.focus('Claude');
    await desk.work(6);
    desk.focus('Notes');
    await desk.work(1);
  };
  const timesAsked = () => named().filter((app) => app === 'Claude').length;
  await chat();
  await chat();
  expect(timesAsked()).toBe(1);
  convo_title = null;
  await chat();
  await chat();
  expect(timesAsked()).toBe(3);
});

it('sends a bound surface again with the lines typed on it since, and keeps them while no answer comes', async () => {
  let unsent = false;
  const answers: boolean[] = [];
  await open({
    settings: { read_app_text_content: true },
    collaborators: {
      deltaEvidence: {
        resendDue: (span) => unsent && span.app === 'Slack',
        typedIn: () => false,
        stamp: (batch) => {
          for (const span of batch) if (span.app === 'Slack') span._deltaText = 'you: ship it';
        },
        noteSent: () => {},
        noteAnswer: (isAnswered) => {
          answers.push(isAnswered);
          if (isAnswered) unsent = false;
        },
      },
    },
  });
  const talk = async () => {
    desk.focus('Slack', 'general');
    await desk.work(6);
    desk.focus('Notes');
    await desk.work(0.5);
  };
  await talk();
  unsent = true;
  desk.answerMs = null;
  await talk();
  expect(answers.filter(Boolean)).toHaveLength(1);
  expect(answers.at(-1)).toBe(false);
  desk.answerMs = 0;
  await desk.work(2);
  expect(answers.at(-1)).toBe(true);
  const { current_tasks, artifacts } = desk.requests.at(-1)!;
  expect(current_tasks).toEqual([{ label: 'general', evidence: 'About general' }]);
  expect(artifacts.find(({ app }) => app === 'Slack')).toMatchObject({ surface_text: 'you: ship it' });
});
