import { expect, it } from 'vitest';
import { validateSettings } from './validateSettings.ts';

const workday = { startTime: 540, endTime: 1020, days: ['Mon'] };

it.each([
  [
    'a sound payload',
    { schedule: workday, blocker_mode: 'friendly' },
    { schedule: workday, blocker_mode: 'friendly' },
  ],
  ['a schedule without days', { schedule: { ...workday, days: [] }, theme: 'dark' }, { theme: 'dark' }],
  ['a schedule without an end', { schedule: { startTime: 1, days: ['Mon'] } }, {}],
  ['no schedule', { schedule: null }, { schedule: null }],
  ['an unknown mode', { blocker_mode: 'lenient' }, { blocker_mode: 'strict' }],
  [
    'counters as text',
    { blocker_mode: 'strict', today_blocked_count: '7', weekly_blocked_count: 'many' },
    { blocker_mode: 'strict', today_blocked_count: 7, weekly_blocked_count: 0 },
  ],
])('sends %s, mended', (_, payload, sent) => {
  expect(validateSettings(payload)).toBe(true);
  expect(payload).toEqual(sent);
});

it.each([
  ['nothing', null],
  ['a list', []],
  ['an empty object', {}],
  ['foreign keys alone', { theme: 'dark' }],
  ['a schedule as text', { schedule: 'always' }],
  ['a list of applications as text', { no_scan_list: 'all' }],
])('sends no settings that are %s', (_, payload) => expect(validateSettings(payload)).toBe(false));
