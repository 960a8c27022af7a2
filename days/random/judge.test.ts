import { expect, it } from 'vitest';
import { judge } from './judge.ts';
import { PLACES } from './places.ts';
import { ACCOUNTS, type Deed, type Plan } from './plan.ts';
import type { Outcome } from './randomDay.ts';
import { scriptOf } from './script.ts';
import { smallestFailing } from './smallest.ts';

const [ada, alan] = ACCOUNTS;
const startMs = Date.parse('2026-03-10T09:00:00Z');
const MINUTE_MS = 60_000;
const numbers = PLACES.findIndex(({ app }) => app === 'Numbers');
const news = PLACES.findIndex(({ topic }) => topic === 'Evening news');

const deed = (minute: number, what: object) => ({ atMs: startMs + minute * MINUTE_MS, ...what });
/**
 * Half an hour in a window, a pause of a quarter of an hour in which a page is read, and a quarter more in the window,
 * until the page's site is excluded.
 */
const plan: Plan = {
  seed: 0,
  isOffice: false,
  platform: 'darwin',
  timezone: 'UTC',
  startMs,
  endMs: startMs + 60 * MINUTE_MS,
  deeds: [
    deed(0, { kind: 'place', place: numbers }),
    deed(30, { kind: 'pause', preset: '15m', seconds: 1e4 }),
    deed(31, { kind: 'place', place: news }),
    deed(40, { kind: 'place', place: numbers }),
    deed(50, { kind: 'exclusion', place: news, isBrowser: false, seconds: 1e4 }),
  ].map((each, id) => ({ ...each, id }) as Deed),
};

const row = (from: number, to: number, active_seconds: number) => ({
  title: 'Yearly budget',
  start: new Date(startMs + from * MINUTE_MS).toISOString(),
  end: new Date(startMs + to * MINUTE_MS).toISOString(),
  active_seconds,
  settled: true,
  surfaces: [],
  account: ada,
});
const right: Outcome = {
  timeline: [row(0, 30, 1800), row(45, 60, 900)],
  requests: [{ atMs: startMs, path: '/infer', sender: ada, body: 'zq0qz' }],
  records: [{ place: 'a file', owner: ada, record: { text: 'zq3qz' } }],
  renames: [],
  shown: {},
  problems: [],
};

it.each<[string, Partial<Outcome>, string[]]>([
  ['what is right', {}, []],
  ['rows that overlap', { timeline: [row(0, 30, 1800), row(29, 60, 960)] }, ['overlap']],
  ['lost time', { timeline: [row(0, 30, 1700), row(45, 60, 900)] }, ['time lost']],
  [
    'work under another name',
    { timeline: [{ ...row(0, 30, 1800), title: 'Contoso' }, row(45, 60, 900)] },
    ['wrong name'],
  ],
  ['missing rows', { timeline: [row(0, 30, 1800)] }, ['time missing']],
  ['time of the pause', { timeline: [row(0, 60, 3600)] }, ['time doubled']],
  ['a page of the pause', { requests: [{ ...right.requests[0], body: 'zq2qz' }] }, ['leak']],
  [
    'the title of an excluded page',
    { requests: [{ ...right.requests[0], atMs: startMs + 55 * MINUTE_MS, body: 'Evening news' }] },
    ['leak'],
  ],
  ['what is kept for somebody else', { records: [{ ...right.records[0], owner: alan }] }, ['leak']],
  [
    'time that belongs to another task, and a task’s second name',
    {
      records: [
        { title: 'More work on Launch', inference_window: '[1970-01-01,1970-01-02)', session_id: 'a' },
        { span_id: '1', first_opened_at: 1, last_active_at: 2, active_seconds: 600 },
        { span_id: '1', session_id: 'b' },
      ].map((record) => ({ place: 'a file', owner: ada, record })),
    },
    ['torn task', 'second name'],
  ],
])('tells of %s', (_what, outcome, kinds) => {
  const problems = judge(plan, scriptOf(plan), { ...right, ...outcome });
  expect(problems.map((problem) => problem.split(':', 1)[0])).toEqual(kinds);
});

it.each([
  { pieces: 6, kinds: [] },
  { pieces: 60, kinds: ['time missing'] },
])('tells of $pieces lost pieces of work: $kinds', ({ pieces, kinds }) => {
  const deeds = Array.from({ length: pieces + 1 }, (_, id) => {
    return { ...deed(id / 7, { kind: 'place', place: id % 2 ? numbers : news }), id } as Deed;
  });
  const inPieces = { ...plan, deeds, endMs: deeds.at(-1)!.atMs };
  const problems = judge(inPieces, scriptOf(inPieces), { ...right, timeline: [], requests: [], records: [] });
  expect(problems.map((problem) => problem.split(':', 1)[0])).toEqual(kinds);
});

it.each([
  { kept: 'once', timeline: [row(30, 60, 1800), row(20, 50, 1800)], kinds: [] },
  { kept: 'in part', timeline: [row(30, 60, 1800)], kinds: ['hours lost'] },
  {
    kept: 'twice',
    timeline: [row(30, 60, 1800), row(20, 50, 1800), row(50, 55, 300)],
    kinds: ['hours doubled'],
  },
])(
  'takes hours that a wrong clock showed twice as they are when they are kept $kept',
  ({ timeline, kinds }) => {
    const deeds = [
      deed(0, { kind: 'place', place: numbers }),
      deed(0, { kind: 'wrongClock', byMs: 20 * MINUTE_MS, seconds: 1800 }),
    ].map((each, id) => ({ ...each, id }) as Deed);
    const problems = judge({ ...plan, deeds }, scriptOf({ ...plan, deeds }), { ...right, timeline });
    expect(problems.map((problem) => problem.split(':', 1)[0])).toEqual(kinds);
  },
);

it('finds the few deeds that it takes to go wrong', async () => {
  const all = Array.from({ length: 100 }, (_, index) => index);
  const fails = async (kept: readonly number[]) => kept.includes(17) && kept.includes(71);
  expect(await smallestFailing(all, fails, 100)).toEqual([17, 71]);
});
