import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { ONE_HOUR_MS, ONE_MINUTE_MS } from '@workmosaic/shared';
import { expect, it, onTestFinished, vi } from 'vitest';
import { commitAndPush } from '../platform/workbench/playedRepositories.ts';
import type { Span } from '../stats/index.ts';
import { JumpingClock } from '../utils/testing/jumpingClock.ts';
import { OutcomeCapture, type OutcomeCaptureOptions } from './outcomeCapture.ts';
import { OUTCOME_STORE_FILE } from './outcomeRecord.ts';
import { aGitHome, MORNING } from './testing/gitHome.ts';

function aCapture(options: Partial<OutcomeCaptureOptions> = {}) {
  const computer = aGitHome();
  const settings: { read_git_history?: unknown } = { read_git_history: true };
  let asked = 0;
  const clock = new JumpingClock(MORNING, () => asked > 0);
  async function run(...question: Parameters<typeof computer.tools.run>) {
    asked++;
    return computer.tools.run(...question).finally(() => asked--);
  }
  const logged: Record<string, unknown>[] = [];
  const capture = new OutcomeCapture({
    computer: { ...computer, os: 'darwin', tools: { ...computer.tools, run } },
    userDataDir: computer.home,
    settingsManager: { getSettings: () => settings },
    getSpanStore: () => null,
    getOpenVisit: () => null,
    isPersonAway: () => false,
    getUserId: () => 'ada',
    userAt: () => 'ada',
    localDateOf: (ms) => new Date(ms).toISOString().slice(0, 10),
    logger: { log: (record) => logged.push({ ...record, atMin: (clock.now() - MORNING) / ONE_MINUTE_MS }) },
    clock,
    ...options,
  });
  onTestFinished(() => capture.store?.close());
  return { ...computer, capture, settings, clock, logged };
}

it.each(['over', 'going on'])(
  'measures a push by a visit that is %s and judged without a change, and a second pass changes nothing',
  async (state) => {
    const span = Object.freeze({
      user_id: 'ada',
      app: 'Claude',
      surface_type: 'app',
      surface_text: 'Why does git rebase stop here?',
      first_opened_at: MORNING - ONE_HOUR_MS,
      last_active_at: MORNING,
      active_seconds: 3000,
    }) as Span;
    const { capture, repository, clock } = aCapture({
      getSpanStore: () => ({ readAll: () => (state === 'over' ? [span] : []) }),
      getOpenVisit: () => (state === 'over' ? null : span),
    });
    const { git, commit } = repository('acme/web');
    commit('one');
    git('push', 'origin', 'main');

    expect(await Promise.all([capture.runOnce(), capture.runOnce()])).toMatchObject([{ written: 1 }, null]);
    const rows = capture.store?.selectSince('ada', 0);
    expect(rows).toMatchObject([{ observed_coding_seconds: 3000, local_date: '2026-03-10' }]);
    clock.set(MORNING + ONE_HOUR_MS);
    await capture.runOnce();
    expect(capture.store?.selectSince('ada', 0)).toEqual(rows);
  },
);

it('keeps for a person nothing that was committed or pushed while somebody else had the computer', async () => {
  const noon = MORNING + 3 * ONE_HOUR_MS;
  const getUserId = vi.fn(() => 'grace');
  const { capture, repository, home } = aCapture({
    getUserId,
    userAt: (ms) => (ms < noon ? 'ada' : 'grace'),
  });
  const { git, commit } = repository('acme/web');
  commit('pushed by Ada');
  git('push', 'origin', 'main');
  commit('left by Ada');
  commitAndPush(home, { repository: 'acme/web', branch: 'main', commits: ['by Grace'] }, noon);
  await capture.runOnce();
  getUserId.mockReturnValue('ada');
  await capture.runOnce();
  const commitsOf = (userId: string) =>
    capture.store?.selectSince(userId, 0).flatMap(({ commits }) => commits);
  expect(commitsOf('ada')).toMatchObject([{ subject: 'pushed by Ada' }]);
  expect(commitsOf('grace')).toMatchObject([{ subject: 'by Grace' }]);
});

it.each([undefined, false, 'true'])(
  'reads nothing and makes no file while the consent is %j',
  async (consent) => {
    const { capture, settings, home, logged } = aCapture();
    settings.read_git_history = consent;
    expect(await capture.runOnce()).toBeNull();
    await capture.catchUpOn('2026-03-09');
    expect(existsSync(join(home, OUTCOME_STORE_FILE))).toBe(false);
    expect(logged[0]).toMatchObject({ evt: 'outcome_capture_skipped', reason: 'consent' });
  },
);

it('runs after five minutes, then every six hours since the start, until it is stopped', async () => {
  const { capture, clock, logged } = aCapture();
  capture.start();
  capture.start();
  await clock.advanceTo(MORNING + 13 * ONE_HOUR_MS);
  capture.stop();
  await clock.advanceTo(MORNING + 30 * ONE_HOUR_MS);
  expect(logged.map(({ atMin }) => atMin)).toEqual([5, 360, 720]);
});

it('searches soon after each consent, and again where that search failed', async () => {
  const { capture, clock, settings, home, logged } = aCapture();
  const push = (repository: string) =>
    commitAndPush(home, { repository, branch: 'main', commits: ['one'] }, clock.now());
  const inMinutes = async (minutes: number) => {
    await clock.advanceTo(clock.now() + minutes * ONE_MINUTE_MS);
    return capture.store?.selectSince('ada', 0).length;
  };
  settings.read_git_history = false;
  push('acme/web');
  capture.start();
  expect(await inMinutes(9)).toBeUndefined();
  settings.read_git_history = true;
  expect(await inMinutes(2)).toBe(1);

  settings.read_git_history = false;
  push('acme/app');
  await inMinutes(9);
  const fault = vi.spyOn(capture.store!, 'selectPushes').mockImplementationOnce(() => {
    throw new Error('busy');
  });
  settings.read_git_history = true;
  expect(await inMinutes(2)).toBe(1);
  expect(fault).toHaveBeenCalledTimes(1);
  expect(await inMinutes(2)).toBe(2);
  // What is known is then looked at, and nothing searched for.
  logged.length = 0;
  await inMinutes(60);
  expect(logged).toEqual([]);
});

it('keeps every push of a day on which branches are merged and deleted within minutes', async () => {
  const { capture, clock, home, mergeAndPrune } = aCapture();
  const push = (branch: string, ...commits: string[]) =>
    commitAndPush(home, { repository: 'acme/web', branch, commits }, clock.now());
  push('main', 'begun');
  capture.start();
  await clock.advanceTo(MORNING + 10 * ONE_MINUTE_MS);
  const branches = ['a', 'b', 'feature/c', 'feature/d'];
  for (const branch of branches) {
    push(branch, `${branch} 1`, `${branch} 2`);
    await clock.advanceTo(clock.now() + 5 * ONE_MINUTE_MS);
    mergeAndPrune('acme/web', branch, clock.now());
  }
  push('e', 'while no pass was due');
  await capture.catchUpOn('2026-03-10');
  const kept = capture.store
    ?.selectSince('ada', 0)
    .map(({ commits }) => commits.map(({ subject }) => subject));
  expect(kept?.reverse()).toEqual([
    ['begun'],
    ...branches.map((branch) => [`${branch} 2`, `${branch} 1`]),
    ['while no pass was due'],
  ]);
});

it('finds a push although its worktree and its branch were deleted at once', async () => {
  const { capture, clock, repository, workingCopy } = aCapture();
  const { folder, git, commit } = repository('acme/web');
  commit('one');
  await capture.runOnce();
  git('worktree', 'add', '-b', 'fix', '.agents/fix');
  const worktree = workingCopy(join(folder, '.agents/fix'));
  worktree.commit('two');
  await capture.look();
  worktree.git('push', 'origin', 'fix');
  git('worktree', 'remove', '--force', '.agents/fix');
  git('branch', '-D', 'fix');
  clock.set(clock.now() + ONE_HOUR_MS);
  await capture.look();
  expect(capture.store?.selectSince('ada', 0)).toMatchObject([
    { ref: 'fix', commits: [{ subject: 'two' }, { subject: 'one' }] },
  ]);
});

it('looks again at what it couldn’t write', async () => {
  const { capture, home } = aCapture();
  const push = () =>
    commitAndPush(home, { repository: 'acme/web', branch: 'main', commits: ['one'] }, MORNING);
  push();
  await capture.runOnce();
  const failures = [
    vi.spyOn(capture.store!, 'selectPushes').mockImplementationOnce(() => {
      throw new Error('busy');
    }),
    vi.spyOn(capture.store!, 'upsertMany').mockReturnValueOnce({ written: 0, failed: 1 }),
  ];
  push();
  for (const _ of failures) await capture.look();
  expect(capture.store?.selectSince('ada', 0)).toHaveLength(1);
  await capture.look();
  expect(capture.store?.selectSince('ada', 0)).toHaveLength(2);
});

it('looks at nothing while the person is away, and then at once', async () => {
  const isPersonAway = vi.fn(() => true);
  const { capture, clock, home, logged } = aCapture({ isPersonAway });
  const push = () =>
    commitAndPush(home, { repository: 'acme/web', branch: 'main', commits: ['one'] }, clock.now());
  push();
  capture.start();
  await clock.advanceTo(MORNING + 9 * ONE_MINUTE_MS);
  push();
  await clock.advanceTo(MORNING + ONE_HOUR_MS);
  isPersonAway.mockReturnValue(false);
  await clock.advanceTo(MORNING + 70 * ONE_MINUTE_MS);
  expect(logged).toMatchObject([
    { atMin: 5, units: 1 },
    { atMin: 62, units: 1, repos: 1 },
  ]);
});

it('reads the known repositories for the next person, too', async () => {
  const getUserId = vi.fn(() => 'grace');
  const { capture, home } = aCapture({ getUserId, userAt: () => null });
  commitAndPush(home, { repository: 'acme/web', branch: 'main', commits: ['one'] }, MORNING);
  await capture.runOnce();
  getUserId.mockReturnValue('ada');
  await capture.look();
  expect(capture.store?.selectSince('ada', 0)).toHaveLength(1);
});

it('catches up on a day only when no pass of that account has begun since its end', async () => {
  const getUserId = vi.fn(() => 'ada');
  const { capture, clock, logged } = aCapture({ getUserId });
  await capture.runOnce();
  clock.set(MORNING + 24 * ONE_HOUR_MS);
  await capture.catchUpOn('2026-03-10');
  await capture.catchUpOn('2026-03-10');
  expect(logged).toHaveLength(2);
  getUserId.mockReturnValue('grace');
  await capture.catchUpOn('2026-03-10');
  expect(logged).toHaveLength(3);
});

it('goes on after a pass that failed, and once a store opens that didn’t', async () => {
  const getUserId = vi
    .fn(() => 'ada')
    .mockImplementationOnce(() => {
      throw new Error('broken');
    });
  const { capture } = aCapture({ getUserId });
  expect([await capture.runOnce(), await capture.runOnce()]).toMatchObject([null, { repos: 0 }]);

  const blocked = aCapture();
  blocked.write(`${OUTCOME_STORE_FILE}/in-the-way`);
  expect(await blocked.capture.runOnce()).toBeNull();
  expect(blocked.logged).toMatchObject([{ reason: 'store_degraded' }]);
  rmSync(join(blocked.home, OUTCOME_STORE_FILE), { recursive: true });
  expect(await blocked.capture.runOnce()).toMatchObject({ repos: 0 });
});

it('has not caught up on a day while the store refuses its pushes', async () => {
  const { capture, repository } = aCapture();
  await capture.runOnce();
  const { git, commit } = repository('acme/web');
  commit('one');
  git('push', 'origin', 'main');
  vi.spyOn(capture.store!, 'upsertMany').mockReturnValueOnce({ written: 0, failed: 1 });
  const answers = [];
  for (const day of ['2026-03-10', '2026-03-09', '2026-03-10']) answers.push(await capture.catchUpOn(day));
  expect(answers).toEqual([false, true, true]);
  expect(capture.store?.selectSince('ada', 0)).toHaveLength(1);
});

it.each(['config', 'log'])('finds a push although git needs eight seconds for "%s"', async (command) => {
  const { capture, repository, tools } = aCapture();
  const { git, commit } = repository('acme/web');
  commit('one');
  git('push', 'origin', 'main');
  const { run } = tools;
  vi.spyOn(tools, 'run').mockImplementation(async (program, args, options) => {
    const isCutShort = args.includes(command) && Number(options?.timeoutMs) < 8000;
    return isCutShort ? { code: null, timedOut: true, stdout: '', stderr: '' } : run(program, args, options);
  });
  expect(await capture.catchUpOn('2026-03-10')).toBe(true);
  expect(capture.store?.selectSince('ada', 0)).toHaveLength(1);
});

it('looks at more repositories than one pass takes before it has caught up', async () => {
  const { capture, write, logged } = aCapture();
  for (let at = 0; at < 300; at++) write(`code/${at}/.git/HEAD`);
  expect(await capture.catchUpOn('2026-03-09')).toBe(true);
  expect(logged).toMatchObject([
    { repos: 200, partial: true },
    { repos: 100, partial: false },
  ]);
});
