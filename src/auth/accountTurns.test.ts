import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { AccountTurns } from './accountTurns.ts';

it('knows whose each moment was, across a sign-out, a restart and a clock that is set back', () => {
  const userDataDir = mkdtempSync(join(tmpdir(), 'turns-'));
  onTestFinished(() => rmSync(userDataDir, { recursive: true }));
  let [userId, now]: [string | null, number] = ['ada', 100];
  const start = () => new AccountTurns({ userDataDir, currentUserId: () => userId, now: () => now });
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
