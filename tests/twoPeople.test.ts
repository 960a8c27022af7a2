import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { aRunningProgram } from './runningProgram.ts';

const PASSWORD = 'correct horse battery';

/** What a page can ask about the person and their days. */
const QUESTIONS: [channel: string, ...args: unknown[]][] = [
  ['settings:get'],
  ['settings:getStaticBlockList'],
  ['settings:getNoScanList'],
  ['settings:getOnboardingData'],
  ['stats:getSnapshot'],
  ['stats:fetchRange', { from: '2026-03-01', to: '2026-03-31' }],
  ['stats:fetchPage', { table: 'task_events', before: '2026-12-31T00:00:00Z' }],
  ['stats:getDayBlocks', '2026-03-10'],
  ['spans:getForBlock', { from: 0, to: Date.parse('2026-12-31') }],
  ['spans:getForDay', '2026-03-10'],
  ['tasks:getLive'],
  ['taskContext:get'],
  ['auth:getSession'],
];

it('gives each of two people their own days and settings at one computer', async () => {
  const program = await aRunningProgram();
  const { ask, desktop, mainState, window } = program;

  /** Everything the pages can learn now, and what they were told since the last look. */
  const look = async (): Promise<string> => {
    const told = window.pushes.splice(0);
    const answers = await Promise.all(QUESTIONS.map(([channel, ...args]) => ask(channel, ...args)));
    return JSON.stringify([told, answers]);
  };
  const work = async (mark: string, app: string) => {
    await ask('settings:addToStaticBlockList', `${mark}.example`);
    await ask('settings:addToNoScanList', `${mark} player`);
    await ask('settings:markOnboardingCompleted', { role: mark });
    await ask('taskContext:set', `Writes about ${mark}`);
    const router = mainState.services.settingsManager!.getCommandRouter();
    await router.dispatch({ type: 'BLOCK_FIRED', source: 'browser', page_title: `${mark} videos` });
    desktop.setAtKeyboard(true);
    desktop.bringToFront({ name: app, title: `main.ts — ${mark}` });
    await program.live(12);
    // Whoever comes next must not find this person's window in front.
    desktop.bringToFront({ name: 'Finder', title: '' });
    desktop.setAtKeyboard(false);
    await program.live(15);
  };
  const everythingOf = (mark: string) => [
    `${mark}.example`,
    `${mark} player`,
    `Writes about ${mark}`,
    `${mark} videos`,
    `"title":"${mark}"`,
  ];

  // The first steps that nobody was signed in for are those of whoever signs in next, and of nobody later.
  await ask('settings:markOnboardingCompleted', {});
  await ask('permissions:confirmNotifications');
  await program.signUp('ann@example.com');
  await program.live(0);
  expect(await ask('settings:isOnboardingCompleted')).toBe(true);
  expect(await ask('permissions:checkNotifications')).toBe(true);
  await work('harbour', 'Code');
  const annsView = await look();
  for (const part of everythingOf('harbour')) expect(annsView).toContain(part);

  // Without signing out first: the next person simply signs in.
  window.pushes.length = 0;
  await program.signUp('ben@example.com');
  expect(await look()).not.toMatch(/harbour|ann@/);
  expect(await ask('settings:isOnboardingCompleted')).toBe(false);
  expect(await ask('permissions:checkNotifications')).toBe(false);
  await work('glacier', 'Cursor');
  const bensView = await look();
  for (const part of everythingOf('glacier')) expect(bensView).toContain(part);
  expect(bensView).not.toMatch(/harbour|ann@/);
  program.state.savePath = join(program.folder, 'diagnostics.json');
  await ask('diagnostics:exportReport');
  const bensReport = readFileSync(program.state.savePath, 'utf8');
  expect(bensReport).toContain('glacier');
  expect(bensReport).not.toContain('harbour');

  await ask('auth:signOut');
  window.pushes.length = 0;
  await ask('auth:signIn', 'ann@example.com', PASSWORD);
  await program.live(1);
  const annsReturn = await look();
  for (const part of everythingOf('harbour')) expect(annsReturn).toContain(part);
  expect(annsReturn).not.toMatch(/glacier|ben@/);
  expect(await ask('permissions:checkNotifications')).toBe(true);
});

it('gives nobody the first steps of a person whose settings never arrived', async () => {
  const { ask, network, mainState, signUp, live } = await aRunningProgram();
  mainState.services.authManager!.addAuthCallback((session) => {
    network.isBackendReachable = session?.user?.email !== 'ann@example.com';
  });
  await signUp('ann@example.com');
  await ask('settings:markOnboardingCompleted', {});
  expect(await ask('settings:get')).toMatchObject({ last_user_id: null, onboarding_completed: true });

  network.isBackendReachable = true;
  await signUp('ben@example.com');
  await live(0);
  expect(await ask('settings:isOnboardingCompleted')).toBe(false);
});
