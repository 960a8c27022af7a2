import { expect, it } from 'vitest';
import { dayKeyInZone, dayStartInZone, zoneOffsetMinutes } from './zonedTime.ts';

it.each([
  ['Asia/Kolkata', '2026-03-04T12:00:00Z', 330],
  ['Asia/Kolkata', '1969-12-31T23:59:59.500Z', 330],
  ['America/New_York', '2026-03-08T06:59:59Z', -300],
  ['America/New_York', '2026-03-08T07:00:00Z', -240],
])('reads the offset of %s at %s', (zone, instant, minutes) => {
  expect(zoneOffsetMinutes(new Date(instant), zone)).toBe(minutes);
});

it.each([
  { case: 'an ordinary day', zone: 'America/New_York', day: '2026-03-04', start: '2026-03-04T05:00:00.000Z' },
  {
    case: 'a clock change east of UTC',
    zone: 'Australia/Sydney',
    day: '2026-04-05',
    start: '2026-04-04T13:00:00.000Z',
  },
  {
    case: 'a midnight that the clock skips',
    zone: 'America/Santiago',
    day: '2026-09-06',
    start: '2026-09-06T04:00:00.000Z',
  },
  {
    case: 'a midnight that comes twice',
    zone: 'America/Havana',
    day: '2026-11-01',
    start: '2026-11-01T04:00:00.000Z',
  },
])('finds the start of $case', ({ zone, day, start }) => {
  const startMs = dayStartInZone(Date.parse(day), zone);
  expect(new Date(startMs).toISOString()).toBe(start);
  expect([dayKeyInZone(startMs - 1, zone) < day, dayKeyInZone(startMs, zone)]).toEqual([true, day]);
});
