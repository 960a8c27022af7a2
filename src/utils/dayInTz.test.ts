import { expect, it } from 'vitest';
import { formatDayInTz, previousDayKey, resolveTimezone } from './dayInTz.ts';

it('names the day that the wall clock of the zone shows', () => {
  const lateEvening = new Date('2024-03-10T23:30:00Z');
  expect(formatDayInTz(lateEvening, 'UTC')).toBe('2024-03-10');
  expect(formatDayInTz(lateEvening, 'Europe/Stockholm')).toBe('2024-03-11');
  expect(() => formatDayInTz(lateEvening, 'Nowhere/Land')).toThrow(RangeError);
  expect(() => formatDayInTz(new Date(Number.NaN))).toThrow(RangeError);
});

it.each([
  ['2024-03-01', '2024-02-29'],
  ['2025-01-01', '2024-12-31'],
  ['2024-3-1', null],
  ['2024-13-01', null],
  [20240301, null],
  ['', null],
])('before %s comes %s', (day, expected) => expect(previousDayKey(day)).toBe(expected));

it('falls back to the zone of the host', () => {
  const host = Intl.DateTimeFormat().resolvedOptions().timeZone;
  expect(resolveTimezone({ timezone: 'Asia/Tokyo' })).toBe('Asia/Tokyo');
  const unusable = [undefined, { timezone: '' }, { timezone: 'Etc/Unknown' }];
  expect(unusable.map(resolveTimezone)).toEqual([host, host, host]);
});
