import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ONE_DAY_MS } from '@workmosaic/shared';
import { expect, it, onTestFinished } from 'vitest';
import { AccountTurns } from './accountTurns.ts';

function aFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'turns-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  return folder;
}

it('knows whose each moment was, across a sign-out, a restart and a clock that is set back', () => {
  const userDataDir = aFolder();
  let [userId, now]: [string | null, number] = ['ada', 100];
  const needs = { userDataDir, currentUserId: () => userId, untrackedUntil: () => null, now: () => now };
  const start = () => new AccountTurns(needs);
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

const FOREVER = Number.POSITIVE_INFINITY;
type Moment = [now: number, change: { userId?: string | null; until?: number | null; dies?: true }];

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
    'an excluded application that was in front when the program died',
    [
      [300, { until: FOREVER, dies: true }],
      [900, { until: null }],
    ],
    [299, 900],
    [300, 899],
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
  let state: { userId: string | null; until: number | null | undefined } = { userId: null, until: null };
  let now = 100;
  const start = () =>
    new AccountTurns({
      userDataDir,
      currentUserId: () => state.userId,
      untrackedUntil: () => state.until,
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

  now = 8 * ONE_DAY_MS;
  state.until = now + 1;
  turns.follow();
  expect(
    JSON.parse(readFileSync(join(userDataDir, 'account-turns.json'), 'utf8')).at(-1).untracked,
  ).toHaveLength(1);
});

it('tells a new start when tracking was off before it', () => {
  const userDataDir = aFolder();
  let [now, until]: [number, number | null] = [100, null];
  const start = () =>
    new AccountTurns({
      userDataDir,
      currentUserId: () => 'ada',
      untrackedUntil: () => until,
      now: () => now,
    });
  const turns = start();
  [now, until] = [300, 500];
  turns.follow();
  [now, until] = [900, FOREVER];
  expect(start().untrackedBeforeStart()).toEqual([{ from: 300, to: 500 }]);
  now = 1000;
  expect(start().untrackedBeforeStart()).toEqual([
    { from: 300, to: 500 },
    { from: 900, to: 1000 },
  ]);
});
