import type * as promises from 'node:fs/promises';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { JumpingClock } from '../utils/testing/jumpingClock.ts';
import { KnownRepositories } from './knownRepositories.ts';
import { aGitHome, MORNING } from './testing/gitHome.ts';

/** A disk of its own, which may leave a question unanswered until it is switched on. */
const share = vi.hoisted(() => ({ questions: 0, on: Promise.resolve() }));
vi.mock('node:fs/promises', async (original) => {
  const actual = await original<typeof promises>();
  const lstat = async (path: string) => {
    if (!path.includes('share')) return actual.lstat(path);
    share.questions++;
    await share.on;
    return Object.assign(await actual.lstat(path), { dev: 77 });
  };
  return { ...actual, lstat };
});

it('asks a disk that doesn’t answer once, and goes on with the others', async () => {
  const { home, write } = aGitHome();
  const clock = new JumpingClock(MORNING);
  const known = new KnownRepositories(clock);
  const names = ['share/a', 'share/b', 'web'];
  const gitDirs = names.map((name) => join(home, name, '.git'));
  for (const name of names) write(`${name}/.git/logs/HEAD`);
  for (const gitDir of gitDirs) await known.beginReading(gitDir);
  expect(await known.changed()).toEqual([]);

  for (const name of names) write(`${name}/.git/refs/remotes/origin/main`);
  let switchOn = () => {};
  share.on = new Promise((resolve) => {
    switchOn = resolve;
  });
  share.questions = 0;
  const look = known.changed();
  await clock.advanceTo(MORNING + 10_000);
  expect([await look, await known.changed(), share.questions]).toEqual([[gitDirs[2]], [gitDirs[2]], 1]);
  expect(await known.beginReading(gitDirs[0])).toBe(false);
  switchOn();
  await vi.waitFor(async () => expect(await known.changed()).toEqual(gitDirs));
});
