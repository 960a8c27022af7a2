import { join } from 'node:path';
import { formatMinutesHM, ONE_HOUR_MS, sumOf } from '@workmosaic/shared';
import { expect, it, onTestFinished } from 'vitest';
import { readMails } from '../days/player/results.ts';
import type { AnswerOf } from '../src/bridge/channels.ts';
import { createSoloTools } from '../src/mcp/tools/solo/soloTools.ts';
import { SETTINGS_FILE } from '../src/settings/index.ts';
import { LIMIT_MS } from './recordedDays.ts';
import { aRunningProgram } from './runningProgram.ts';

const DAY = '2026-03-10';
const RANGE = { fromDate: DAY, toDate: DAY };

it('tells a renamed task under its new name alone, wherever it is told', { timeout: LIMIT_MS }, async () => {
  const { ask, signUp, live, desktop, clock, state, backend, folder } = await aRunningProgram({
    startAt: `${DAY}T09:00:00Z`,
  });
  const workOn = async (name: string, minutes: number) => {
    desktop.bringToFront({ name });
    await live(minutes);
  };
  /** Long enough for what was done to become final, and to be shared. */
  const leave = async () => {
    desktop.setAtKeyboard(false);
    await live(30);
    desktop.setAtKeyboard(true);
  };
  await signUp('ada@example.com');
  await ask('settings:update', { timezone: 'UTC' });
  const { team_id: teamId } = (await ask('teams:createTeam', 'Red')) as { team_id: string };
  await ask('teams:joinOwnTeam', teamId);
  desktop.setAtKeyboard(true);
  await workOn('Xcode', 60);
  await workOn('Mail', 20);
  await workOn('Xcode', 60);
  await leave();

  const { edits } = (await ask('tasks:runsForRange', RANGE)) as AnswerOf<'tasks:runsForRange'>;
  const index = edits[DAY].findIndex(({ name }) => name === 'Xcode');
  expect(await ask('tasks:renameGroup', { localDate: DAY, index, name: 'Sign-in' })).toEqual({
    success: true,
  });
  await workOn('Xcode', 30);
  await leave();

  const { taskEvents = [] } = (await ask('stats:getSnapshot')) as AnswerOf<'stats:getSnapshot'>;
  await ask('taskExport:range', { ...RANGE, mode: 'copy' });
  const { blocks } = (await ask('teams:getTeamRange', { teamId, ...RANGE })) as { blocks: typeof taskEvents };
  const user = join(folder, 'user');
  const assistant = createSoloTools({
    userDataDir: user,
    settingsFile: join(user, SETTINGS_FILE),
    now: clock.now,
  });
  onTestFinished(() => assistant.close());
  const sql =
    "SELECT title, sum(active_seconds) AS sec FROM task_events WHERE title <> 'Email' GROUP BY title";
  const asked = [await assistant.timeline({ from: DAY }), await assistant.query({ sql })];
  clock.set(Date.parse(`${DAY}T00:00:00Z`) + 32 * ONE_HOUR_MS);
  expect(await ask('dev:sendDailyEmailNow')).toMatchObject({ success: true });
  const [mail] = await readMails(backend.url);

  const hoursIn = (rows: readonly { title: string; active_seconds?: number | null }[]) =>
    formatMinutesHM(
      sumOf(
        rows.filter(({ title }) => title === 'Sign-in'),
        (row) => row.active_seconds ?? 0,
      ) / 60,
    );
  expect([hoursIn(taskEvents), hoursIn(blocks)]).toEqual(['2h 32m', '2h 32m']);
  expect(state.clipboard).toContain('| Sign-in | 2h 32m |');
  expect(mail.text).toContain('Sign-in: 2h 32m');
  expect(asked.map(({ text }) => text)).toEqual([
    expect.stringContaining('| Sign-in | 2h 32m |'),
    '1 rows\n{"title":"Sign-in","sec":9120}',
  ]);
  const told = [taskEvents, blocks, state.clipboard, mail, asked];
  expect(told.filter((text) => /"title":"Xcode"|· Xcode|Xcode:/.test(JSON.stringify(text)))).toEqual([]);
});

it('keeps the calendar’s names when an application is excluded', {
  timeout: LIMIT_MS,
}, async () => {
  const { ask, signUp, live, desktop } = await aRunningProgram({ startAt: `${DAY}T09:00:00Z` });
  const workOn = async (name: string, minutes: number, title: string) => {
    desktop.bringToFront({ name, title });
    await live(minutes);
  };
  const namesAfterPause = async () => {
    desktop.setAtKeyboard(false);
    await live(30);
    desktop.setAtKeyboard(true);
    const { edits } = (await ask('tasks:runsForRange', RANGE)) as AnswerOf<'tasks:runsForRange'>;
    return edits[DAY].map(({ name }) => name);
  };
  await signUp('ada@example.com');
  await ask('settings:update', { timezone: 'UTC' });
  desktop.setAtKeyboard(true);
  await workOn('Slack', 60, 'launch (Channel) - Acme - Slack');
  await workOn('Pages', 0.8, 'Shopping list');
  expect(await namesAfterPause()).toEqual(['Slack messages']);
  await ask('settings:update', { tracking_excluded_apps: ['Slack'] });
  await workOn('Xcode', 20, 'Login.swift');
  expect(await namesAfterPause()).toEqual(['Slack messages', 'Xcode']);
});
