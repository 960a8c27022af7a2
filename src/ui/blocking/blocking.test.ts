import { expect, it } from 'vitest';
import { BLOCKER_IMAGES } from '../blocker/index.ts';
import { pickRandom } from '../lockdown/index.ts';
import { faviconLetter, faviconTone } from '../siteIcons/index.ts';
import {
  blockHeatOpacity,
  canAddSubjectiveRule,
  countSinceWeekStart,
  daysInMonth,
  displayToEnd,
  endToDisplay,
  firstWeekdayOfMonth,
  formatShortAgo,
  formatWeekdayMonthDay,
  groupByDay,
  isWebsiteRule,
  monthDayKey,
  relativeDayLabel,
  subjectiveBudget,
} from './index.ts';

const ruleOf = (length: number) => 'x'.repeat(length);

it.each([
  { lengths: [300, 250, 10], used: 300, enforcedCount: 1, next: 1, fits: false },
  { lengths: [500], used: 500, enforcedCount: 1, next: 1, fits: false },
  { lengths: [200, 100], used: 301, enforcedCount: 2, next: 198, fits: true },
  { lengths: [200, 100], used: 301, enforcedCount: 2, next: 199, fits: false },
  { lengths: [], used: 0, enforcedCount: 0, next: 500, fits: true },
  { lengths: [], used: 0, enforcedCount: 0, next: 501, fits: false },
])('enforces $enforcedCount rules of $lengths characters, and $next more: $fits', (given) => {
  const rules = given.lengths.map(ruleOf);
  const { used, enforcedCount } = given;
  expect(subjectiveBudget(rules)).toEqual({ used, budget: 500, enforcedCount });
  expect(canAddSubjectiveRule(rules, ruleOf(given.next))).toBe(given.fits);
});

it('tells websites from applications', () => {
  const entries = ['Example.com/feed', 'news.example.co.uk', 'slack', 'my app.exe.software', ' example.com'];
  expect(entries.map(isWebsiteRule)).toEqual([true, true, false, false, false]);
});

it('shows an end at midnight at the right of the slider', () => {
  expect([endToDisplay(0), endToDisplay(540), displayToEnd(1440), displayToEnd(540)]).toEqual([
    1440, 540, 0, 540,
  ]);
});

it.each([
  ['2026-03-04', 'Today'],
  ['2026-03-03', 'Yesterday'],
  ['2026-02-18', '14 days ago'],
  ['2026-02-17', ''],
  ['2026-03-05', ''],
])('calls %s "%s"', (day, label) => expect(relativeDayLabel(day, '2026-03-04')).toBe(label));

it('tells shortly how long ago a block was', () => {
  const agoIn = (minutes: number) => formatShortAgo('2026-03-04T00:00:00Z', Date.UTC(2026, 2, 4, 0, minutes));
  expect([0, 1, 60, 47 * 60, 48 * 60].map(agoIn)).toEqual(['now', '1m', '1h', 'Yesterday', '2d']);
});

it('lays out a month', () => {
  expect([daysInMonth(2028, 1), firstWeekdayOfMonth(2026, 2)]).toEqual([29, 0]);
  const january = { year: 2026, month: 0 };
  expect([monthDayKey(january, 5), formatWeekdayMonthDay(january, 5)]).toEqual([
    '2026-01-05',
    expect.stringMatching(/^Mon, Jan 5/),
  ]);
  expect([0, 2, 3, 6, 7].map(blockHeatOpacity)).toEqual([0, 0.22, 0.45, 0.68, 0.92]);
});

it('counts blocks by the days and weeks of the zone', () => {
  const rows = ['2026-03-01T05:00:00.000Z', '2026-03-01T04:59:59.999Z'].map((occurred_at) => ({
    occurred_at,
  }));
  const days = groupByDay([...rows, { occurred_at: null }], 'America/New_York', (row) => row.occurred_at);
  expect([...days.keys()]).toEqual(['2026-03-01', '2026-02-28']);
  expect(countSinceWeekStart(rows, 'America/New_York', Date.parse('2026-03-04T12:00:00Z'))).toBe(1);
});

it('makes a tile for whatever has no picture', () => {
  expect([faviconTone(''), faviconLetter(''), faviconLetter('GitHub'), faviconLetter('🦆 Duck')]).toEqual([
    'a',
    '·',
    'g',
    '🦆',
  ]);
  // A hash that leaves the range of 32 bits must come back into it.
  expect(faviconTone('a rather long label for one small tile')).toMatch(/^[a-e]$/);
});

it('has a picture for every day, and nothing to pick from nothing', () => {
  expect(new Set(BLOCKER_IMAGES).size).toBe(21);
  expect(pickRandom([])).toBeUndefined();
});
