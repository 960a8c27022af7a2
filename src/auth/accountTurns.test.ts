import { mkdirSync, mkdtempSync, readFileSync, renameSync, rmdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ONE_DAY_MS, ONE_MINUTE_MS } from '@workmosaic/shared';
import { expect, it, onTestFinished } from 'vitest';
import { JumpingClock } from '../utils/testing/jumpingClock.ts';
import { AccountTurns, type AccountTurnsNeeds } from './accountTurns.ts';

function aFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'turns-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  return folder;
}

/** Of somebody who never pauses and excludes nothing. */
function someTurns(needs: Pick<AccountTurnsNeeds, 'userDataDir' | 'now'> & Partial<AccountTurnsNeeds>) {
  return new AccountTurns({
    currentUserId: () => 'ada',
    pausedUntil: () => null,
    isExcludedInFront: () => false,
    excludedPlaces: () => [],
    timers: { every: () => () => {} },
    ...needs,
  });
}

it('knows whose each moment was, across a sign-out, a restart and a clock that is set back', () => {
  const userDataDir = aFolder();
  let [userId, now]: [string | null, number] = ['ada', 100];
  const start = () => someTurns({ userDataDir, currentUserId: () => userId, now: () => now });
  const turns = start();
  expect(turns.currentSince()).toBe(0);
  for ([userId, now] of [
    [null, 200],
    ['ada', 300],
    ['grace', 400],
    ['ada', 500],
  ] as const)
    turns.follow();

  const later = start();
  expect([1, 250, 399, 400, 600].map((ms) => later.userAt(ms))).toEqual([
    'ada',
    'ada',
    'ada',
    'grace',
    'ada',
  ]);
  expect(later.currentSince()).toBe(500);
  now = 450;
  expect(later.userAt(450)).toBe('ada');
});

type Moment = [
  now: number,
  change: { userId?: string | null; until?: number | null; isExcluded?: boolean; dies?: true },
];

it.each<[string, Moment[], tracked: number[], untracked: number[]]>([
  [
    'a pause that ends early',
    [
      [300, { until: 900 }],
      [400, { until: null }],
    ],
    [299, 400],
    [300, 399],
  ],
  [
    'a pause that outlives the program',
    [
      [300, { until: 500, dies: true }],
      [900, { until: null }],
    ],
    [299, 500],
    [300, 499],
  ],
  [
    'a pause that is made longer',
    [
      [300, { until: 500 }],
      [400, { until: 700 }],
      [900, { until: null }],
    ],
    [700],
    [300, 699],
  ],
  [
    'an excluded application that comes to the front during a pause',
    [
      [300, { until: 900 }],
      [400, { isExcluded: true }],
      [500, { until: null }],
      [600, { isExcluded: false }],
    ],
    [299, 600],
    [300, 450, 599],
  ],
  [
    'a sign-out',
    [
      [300, { userId: null }],
      [350, { dies: true }],
      [400, { userId: 'ada' }],
    ],
    [299, 400],
    [300, 399],
  ],
  [
    'somebody else’s turn',
    [
      [300, { userId: 'grace' }],
      [400, { userId: 'ada' }],
    ],
    [400],
    [200, 399],
  ],
  [
    'a clock that is set back during a pause',
    [
      [300, { until: 900 }],
      [250, { until: null }],
    ],
    [250],
    [210, 249],
  ],
  [
    'a clock that is set back, and a pause that goes on',
    [
      [300, { until: 900 }],
      [250, {}],
    ],
    [],
    [210, 249],
  ],
  [
    'a clock that is set back after one',
    [
      [300, { until: 900 }],
      [400, { until: null }],
      [350, {}],
    ],
    [350],
    [300, 349],
  ],
])('tells what may be read around %s', (_what, moments, tracked, untracked) => {
  const userDataDir = aFolder();
  let state: { userId: string | null; until: number | null | undefined; isExcluded: boolean } = {
    userId: null,
    until: null,
    isExcluded: false,
  };
  let now = 100;
  const start = () =>
    someTurns({
      userDataDir,
      currentUserId: () => state.userId,
      pausedUntil: () => state.until,
      isExcludedInFront: () => state.isExcluded,
      now: () => now,
    });
  let turns = start();
  for (const [at, { dies, ...change }] of [[200, { userId: 'ada' }] as Moment, ...moments]) {
    now = at;
    state = { ...state, ...change };
    turns.follow();
    if (!dies) continue;
    const { until } = state;
    // A program that starts doesn't know yet.
    state.until = undefined;
    turns = start();
    state.until = until;
  }
  const times = [...tracked, ...untracked, 100, 199];
  expect(times.filter((ms) => turns.wasTracked(ms))).toEqual(tracked);
  expect(turns.wasTracked(untracked[0] - 1, untracked[0])).toBe(false);

  now = 91 * ONE_DAY_MS;
  state.until = now + 1;
  turns.follow();
  expect(
    JSON.parse(readFileSync(join(userDataDir, 'account-turns.json'), 'utf8')).at(-1).untracked,
  ).toHaveLength(1);
});

it('ends an exclusion with the program, and never cuts it out of pages', async () => {
  const userDataDir = aFolder();
  const minutes = (count: number) => count * ONE_MINUTE_MS;
  const clock = new JumpingClock(0);
  let isExcluded: boolean | undefined = false;
  const start = () =>
    someTurns({ userDataDir, isExcludedInFront: () => isExcluded, now: clock.now, timers: clock });
  const turns = start();
  clock.set(minutes(10));
  isExcluded = true;
  turns.follow();
  await clock.advanceTo(minutes(60));
  // It is killed, and a later program doesn't know at first what is in front.
  clock.dropTimers();
  clock.set(minutes(150));
  isExcluded = undefined;
  const later = start();
  expect([9, 10, 59, 63, 149].map((minute) => later.wasTracked(minutes(minute)))).toEqual([
    true,
    false,
    false,
    true,
    true,
  ]);
  expect(later.turnsForPages(() => true)).toEqual([{ userId: 'ada', untracked: [] }]);
});

it('knows whose a page was and when its place was excluded, also after a restart and the next sign-in', () => {
  const userDataDir = aFolder();
  let [userId, now, excluded]: [string | null, number, readonly string[]] = ['ada', 0, []];
  const start = () =>
    someTurns({
      userDataDir,
      currentUserId: () => userId,
      excludedPlaces: () => excluded,
      now: () => now,
    });
  const earlier = start();
  for ([now, userId, excluded] of [
    [100, 'ada', ['bank.example.com']],
    [200, 'ada', ['bank.example.com', 'Slack']],
    [300, 'ada', []],
    [400, null, []],
    [500, 'grace', []],
  ] as const)
    earlier.follow();
  const turns = start();
  const ofAda = [
    { from: 400, to: Number.POSITIVE_INFINITY },
    { from: 500, to: Number.POSITIVE_INFINITY },
  ];
  const ofGrace = { userId: 'grace', untracked: [{ from: 0, to: 500 }] };
  expect(turns.turnsForPages(() => false)).toEqual([ofGrace, { userId: 'ada', untracked: ofAda }]);
  const [, before] = turns.turnsForPages((place) => place === 'bank.example.com');
  expect(before.untracked).toMatchObject([{ from: 100, to: 300 }, ...ofAda]);
  expect(turns.wasTracked(500)).toBe(true);
});

it('takes no pause for a time in which a place was excluded', () => {
  let [now, until, excluded]: [number, number | null, string[]] = [100, null, ['Slack', 'Code']];
  const turns = someTurns({
    userDataDir: aFolder(),
    pausedUntil: () => until,
    excludedPlaces: () => excluded,
    now: () => now,
  });
  [now, until, excluded] = [200, 300, ['Slack']];
  const wasExcluded = (fromMs: number) => turns.wasExcluded((place) => place === 'Code', fromMs, fromMs + 50);
  expect([wasExcluded(150), wasExcluded(210)]).toEqual([true, false]);
});

it('cuts a pause of weeks ago out of pages that are reported only now', () => {
  let [now, until]: [number, number | null] = [100, 200];
  const turns = someTurns({ userDataDir: aFolder(), pausedUntil: () => until, now: () => now });
  for ([now, until] of [
    [200, null],
    [30 * ONE_DAY_MS, 30 * ONE_DAY_MS + 50],
  ] as const)
    turns.follow();
  const [{ untracked }] = turns.turnsForPages(() => false);
  expect(untracked).toMatchObject([
    { from: 100, to: 200 },
    { from: now, to: until },
  ]);
});

it('gives nobody anything while its file is there and cannot be read', () => {
  const userDataDir = aFolder();
  const path = join(userDataDir, 'account-turns.json');
  let [userId, now] = ['ada', 100];
  const start = () => someTurns({ userDataDir, currentUserId: () => userId, now: () => now });
  start();
  [userId, now] = ['grace', 300];
  renameSync(path, `${path}.held`);
  mkdirSync(path);
  const turns = start();
  expect([turns.currentSince(), turns.userAt(200), turns.wasTracked(300)]).toEqual([300, null, false]);
  rmdirSync(path);
  renameSync(`${path}.held`, path);
  expect([turns.currentSince(), turns.userAt(200), turns.wasTracked(300)]).toEqual([300, 'ada', true]);
});
