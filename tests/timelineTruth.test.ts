import { it } from 'vitest';
import { allOf, LIMIT_MS } from './recordedDays.ts';

const xcode = { focus: { app: 'Xcode', title: 'Login.swift' } };
const mail = { focus: { app: 'Mail' } };
const page = { url: 'https://docs.example.com/plan', title: 'Plan', seconds: 2500 };

it.concurrent.for([
  {
    what: 'a lock between two ticks',
    events: [
      { at: '00:00:00', ...xcode },
      { at: '00:20:02', input: false, lock: true },
    ],
    told: ['08:00:00-08:20:02 Xcode, 20 min'],
  },
  {
    what: 'a clock set back',
    events: [
      { at: '00:00:00', ...xcode },
      { at: '00:30:01', clock: '-00:20:00' },
      { at: '00:35:00', ...mail },
      { at: '01:05:00', input: false, lock: true },
    ],
    told: ['08:00:00-08:30:00 Xcode, 35 min', '08:30:00-08:45:00 Email, 30 min'],
  },
  {
    what: 'a clock set ahead',
    events: [
      { at: '00:00:00', ...xcode },
      { at: '00:10:01', clock: '+01:00:00' },
      { at: '00:15:00', input: false, lock: true },
    ],
    told: ['08:00:00-08:10:00 Xcode, 10 min', '09:10:00-09:15:00 Xcode, 5 min'],
  },
  {
    what: 'a call that begins while a page is read',
    events: [
      { at: '00:00:00', visit: page },
      { at: '00:40:00', call: 'zoom.us' },
      { at: '00:41:40', focus: { app: 'zoom.us' } },
      { at: '00:53:00', call: false, input: false, lock: true },
    ],
    told: ['08:00:00-08:40:05 Plan, 40 min', '08:40:05-08:53:00 Zoom call, 13 min'],
  },
  {
    what: 'a film that is watched without touching anything, until the screen is locked',
    events: [
      { at: '00:00:00', ...xcode },
      { at: '00:10:00', input: false, visit: { ...page, title: 'Lecture', playing: true, seconds: 7200 } },
      { at: '01:12:00', lock: true },
    ],
    told: ['08:00:00-08:10:00 Xcode, 10 min', '08:10:00-09:12:00 Lecture, 62 min'],
  },
])(
  'tells the truth, and finally, after $what',
  { timeout: LIMIT_MS },
  async ({ events, told }, { expect }) => {
    const { timeline } = await allOf({ events });
    const time = (instant: string) => instant.slice(11, 19);
    expect(
      timeline.map(({ start, end, title, active_seconds }) => {
        return `${time(start)}-${time(end)} ${title}, ${Math.round(active_seconds / 60)} min`;
      }),
    ).toEqual(told);
    expect(timeline.filter(({ settled }) => !settled)).toEqual([]);
  },
);
