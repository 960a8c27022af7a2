import { it } from 'vitest';
import { allOf, LIMIT_MS, playFile, playRecording } from './recordedDays.ts';

it.concurrent.for(['ordinary', 'scattered', 'bad', 'conversations'])(
  'tells the %s day as it was',
  { timeout: LIMIT_MS },
  async (day, { expect }) => {
    const timeline = await playFile(`days/${day}.json`, ['--json']);
    await expect(timeline).toMatchFileSnapshot(`../days/timelines/${day}.txt`);
  },
);

it.concurrent('prints a day for people, and returns to the work behind the browser once a page is left', {
  timeout: LIMIT_MS,
}, async ({ expect }) => {
  const page = { url: 'https://docs.example.com/plan', title: 'Plan', seconds: 310 };
  const day = {
    labels: [{ match: 'docs.example.com', label: 'Quarterly planning' }],
    events: [
      { at: '00:00:00', focus: { app: 'Xcode', title: 'Login.swift', pid: 42 } },
      { at: '00:12:00', visit: { browser: 'Google Chrome', tab: 7, ...page } },
      { at: '01:00:00', input: false },
      { at: '02:00:00', end: true },
    ],
  };
  expect(await playRecording(day)).toMatchInlineSnapshot(`
    "Tuesday, 10 March 2026: 1 h 1 min
      09:00 – 09:12      12 min  Xcode               Xcode
      09:12 – 09:17       5 min  Quarterly planning  docs.example.com
      09:17 – 10:01      44 min  Xcode               Xcode
    "
  `);
  await expect(playRecording({ events: [{ at: '1:60', end: true }] })).rejects.toThrow(
    /such as "01:30:00"\n.*at events\[0\]\.at/,
  );
});

it.concurrent('says why a day could not be played, also where the program holds its files', {
  timeout: LIMIT_MS,
}, async ({ expect }) => {
  const events = [{ at: '00:00:00', request: ['nothing:there'] }];
  await expect(playRecording({ events: [...events, { at: '00:01:00', end: true }] })).rejects.toThrow(
    "No handler registered for 'nothing:there'",
  );
});

it.concurrent('plays what people do in the program, over several days and at several computers', {
  timeout: LIMIT_MS,
}, async ({ expect }) => {
  const who = 'grace@example.com';
  const { timeline } = await allOf({
    events: [
      { at: '00:00:00', focus: { app: 'Xcode', title: 'Login.swift' } },
      { at: '00:00:00', who, request: ['taskContext:set', 'Named by Grace'] },
      { at: '00:20:00', input: false, sleep: true },
      { at: '00:20:00', who, request: ['taskContext:get'], as: 'hers', sleep: true },
      { day: 1, at: '00:00:00', input: true, sleep: false, focus: { app: 'Mail' } },
      { day: 1, at: '00:10:00', request: ['stats:getSnapshot'], as: 'seen', tray: '15 minutes' },
      {
        day: 1,
        at: '00:11:00',
        request: ['tasks:rename', { ids: ['$seen.taskEvents.1.id'], title: '$hers.context' }],
      },
      { day: 1, at: '00:20:00', end: true },
    ],
  });
  expect(timeline.slice(0, 2).map(({ title, start }) => [title, start])).toEqual([
    ['Named by Grace', '2026-03-10T08:00:00.000Z'],
    ['Email', '2026-03-11T08:00:00.000Z'],
  ]);
  expect(timeline[1].end).toBe('2026-03-11T08:10:00.000Z');
});
