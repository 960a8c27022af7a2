import { formatMinutesHM, ONE_HOUR_MS, ONE_MINUTE_MS } from '@workmosaic/shared';
import { expect, it } from 'vitest';
import { readMails } from '../days/player/results.ts';
import type { AnswerOf } from '../src/bridge/channels.ts';
import { LIMIT_MS } from './recordedDays.ts';
import { aRunningProgram } from './runningProgram.ts';

const day = '2026-03-10';

it('tells one length of an evening that ends after midnight, and one name of a task, wherever they show', {
  timeout: LIMIT_MS,
}, async () => {
  const { ask, signUp, live, desktop, clock, state, backend, window } = await aRunningProgram({
    startAt: `${day}T21:00:00Z`,
  });
  const workOn = async (name: string, minutes: number, title?: string) => {
    desktop.bringToFront({ name, title });
    await live(minutes);
  };
  const hoursOf = async (localDate: string) => {
    const { activeSeconds } = (await ask('spans:getForDay', localDate)) as AnswerOf<'spans:getForDay'>;
    return formatMinutesHM(activeSeconds / 60);
  };
  const copyOf = async (localDate: string) => {
    await ask('taskExport:range', { fromDate: localDate, toDate: localDate, mode: 'copy' });
    return state.clipboard;
  };
  await signUp('ada@example.com');
  await ask('settings:update', { timezone: 'UTC' });
  desktop.setAtKeyboard(true);
  await workOn('Xcode', 61.3);
  // Short visits, each of which would be rounded by itself.
  for (let visit = 0; visit < 9; visit++) {
    await workOn('Slack', 2.4);
    await workOn('Mail', 1.7);
  }
  await workOn('Xcode', 95.6);
  const worked = 61.3 + 9 * 4.1 + 95.6;
  expect(await hoursOf(day)).toBe(formatMinutesHM(worked));
  expect(await hoursOf('2026-03-11')).toBe('0m');

  await workOn('Pages', 45, 'Letter to the landlord');
  expect(await ask('tasks:getLive')).toMatchObject({
    liveBlock: { title: 'Xcode' },
    unnamedVisit: { title: 'Letter to the landlord' },
  });
  expect(await hoursOf('2026-03-11')).toBe('45m');
  await ask('settings:update', { timezone: 'America/New_York' });
  expect(await hoursOf('2026-03-11')).toBe('0m');
  await ask('settings:update', { timezone: 'UTC' });
  const soFar = await copyOf('2026-03-11');
  expect(soFar).toContain('(45m active)');
  expect(soFar).toContain('- now · Letter to the landlord (45m, in progress)');
  desktop.setAtKeyboard(false);
  await live(30);

  const range = { fromDate: day, toDate: day };
  const readRuns = async () => (await ask('tasks:runsForRange', range)) as AnswerOf<'tasks:runsForRange'>;
  const { rowIds } = (await readRuns()).edits[day].find(({ name }) => name === 'Xcode')!;
  expect(await ask('tasks:rename', { ids: rowIds, title: 'Sign-in' })).toMatchObject({ success: true });
  const row = expect.objectContaining({ id: rowIds[0], title: 'Sign-in' });
  expect(window.pushes).toContainEqual(['stats:event', { kind: 'task_inserted', row }]);
  expect((await readRuns()).edits[day].map(({ name }) => name)).toContain('Sign-in');
  const copied = await copyOf(day);
  const hours = await hoursOf(day);
  expect(hours).toBe(formatMinutesHM(worked));
  expect(copied).toContain(`(${hours} active)`);
  expect(copied).toContain('Sign-in');

  clock.set(Date.parse(`${day}T00:00:00Z`) + 32 * ONE_HOUR_MS + ONE_MINUTE_MS);
  expect(await ask('dev:sendDailyEmailNow')).toMatchObject({ success: true });
  const [{ text }] = await readMails(backend.url);
  expect(text).toContain(`You were active for ${hours} `);
  expect(text).toContain('Sign-in');
});
