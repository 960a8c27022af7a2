import { shiftDateKey } from '@workmosaic/shared';
import { expect, it } from 'vitest';
import {
  formatActiveDuration,
  formatDayTitle,
  formatElapsed,
  formatLastSeen,
  formatMinutesHM,
  formatTimeInZone,
  formatTimeOfDay,
  hostDateKey,
  joinTimes,
  monthRangeInZone,
  parseClockMinutes,
  relativeTimeAgo,
  weekOf,
  weekStartInZone,
} from './index.ts';

const NOW = Date.parse('2026-03-04T12:00:00Z');
const before = (seconds: number) => new Date(NOW - seconds * 1000).toISOString();

it.each([
  ['Asia/Kolkata', '2026-03-01T18:00:00Z', '2026-02-28T18:30:00.000Z'],
  ['Australia/Sydney', '2026-04-05T20:00:00Z', '2026-04-04T13:00:00.000Z'],
  ['America/New_York', '2026-03-12T12:00:00Z', '2026-03-08T05:00:00.000Z'],
])('finds the Sunday in %s that begins the week of %s', (zone, instant, start) => {
  expect(weekStartInZone(new Date(instant), zone)).toBe(start);
});

it.each([
  { today: 4, shown: 4, week: ['2026-03-01', '2026-03-07'] },
  { today: 3, shown: -6, week: ['2026-02-22', '2026-02-28'] },
  // A Sunday and a Monday end their week, and all others end with the same weekday.
  { today: 1, shown: 1, week: ['2026-02-23', '2026-03-01'] },
  { today: 2, shown: 2, week: ['2026-02-24', '2026-03-02'] },
  { today: 2, shown: -5, week: ['2026-02-17', '2026-02-23'] },
])('shows the week from $week.0 with March $shown on March $today', ({ today, shown, week }) => {
  const days = weekOf(new Date(2026, 2, shown), new Date(2026, 2, today)).map(hostDateKey);
  expect([days[0], days[6], days.length]).toEqual([...week, 7]);
});

it('spans a month in the zone, over the end of the year', () => {
  expect(monthRangeInZone({ year: 2025, month: 11 }, 'America/Bogota')).toEqual({
    from: '2025-12-01T05:00:00.000Z',
    to: '2026-01-01T05:00:00.000Z',
  });
});

it.each([
  [before(-60), 'just now'],
  [before(59), 'just now'],
  [before(60), '1m ago'],
  [before(86_340), '23h ago'],
  [before(200_000), '2d ago'],
  ['', 'never'],
])('tells how long ago %s was', (instant, text) => expect(relativeTimeAgo(instant, NOW)).toBe(text));

it('says when somebody was last seen in as few words as needed', () => {
  const at = (...date: [number, number, number, number, number]) => new Date(...date);
  const now = at(2026, 2, 4, 18, 0).getTime();
  expect(
    [at(2026, 2, 4, 9, 5), at(2026, 2, 3, 13, 0), at(2026, 1, 20, 9, 5)].map((date) =>
      formatLastSeen(date.toISOString(), now),
    ),
  ).toEqual(['9:05 AM', 'Tue 1:00 PM', 'Feb 20']);
  expect(formatLastSeen('soon')).toBe('unknown');
});

it.each([
  ['2026-03-30', 'Today · March 30'],
  ['2026-03-29', 'Yesterday · March 29'],
  ['2026-03-28', 'March 28'],
])('titles %s half an hour after a day of 23 hours ended', (day, title) => {
  expect(formatDayTitle(day, 'Europe/Berlin', Date.parse('2026-03-30T00:30:00+02:00'))).toBe(title);
});

it('writes durations', () => {
  expect([0, 3599, 3600, 5400].map(formatActiveDuration)).toEqual(['0m', '60m', '1h', '1.5h']);
  expect([45, 61, 119.6, 120].map(formatMinutesHM)).toEqual(['45m', '1h 1m', '2h', '2h']);
  expect([0, 29, 30, 2700, 3660].map(formatElapsed)).toEqual(['<1m', '<1m', '1m', '45m', '1h 1m']);
});

it.each([
  ['9:08 AM', '10:48 AM', '9:08 – 10:48 AM'],
  ['10:39 AM', '12:09 PM', '10:39 AM – 12:09 PM'],
  ['09:08', '10:48', '09:08 – 10:48'],
  ['오전 9:08', '오전 10:48', '오전 9:08 – 오전 10:48'],
])('joins %s and %s', (start, end, range) => expect(joinTimes(start, end)).toBe(range));

it('reads and writes times of day', () => {
  expect(['00:30', '12:05', '7:00', '7pm', null].map(formatTimeOfDay)).toEqual([
    '12:30 AM',
    '12:05 PM',
    '7:00 AM',
    '7pm',
    '',
  ]);
  expect(['9:05', '09:05', '9:5', '', undefined].map(parseClockMinutes)).toEqual([545, 545, -1, -1, -1]);
  expect(formatTimeInZone(NOW, 'Asia/Kolkata')).toBe('5:30 PM');
});

it('moves a day key by calendar days', () => {
  expect([shiftDateKey('2026-03-29', 1), shiftDateKey('2026-01-01', -1)]).toEqual([
    '2026-03-30',
    '2025-12-31',
  ]);
});
