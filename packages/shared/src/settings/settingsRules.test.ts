import { describe, expect, it } from 'vitest';
import { aiClassificationLevel } from './classificationLevel.ts';
import { dailyEmailTime } from './dailyEmailTime.ts';
import { isScheduleActiveNow } from './schedule.ts';
import { excludedSiteOf, normalizeBlockPattern } from './websites.ts';

it.each([
  [{ ai_classification_level: 'visual' as 'off' }, 'app_name_title'],
  [{ ai_classification_level: 'app_name' as const, experimental_ai_enabled: false }, 'app_name'],
  [{ experimental_ai_enabled: true }, 'app_name_title'],
  [{}, 'off'],
])('reads the classification level of %j as %s', (settings, level) =>
  expect(aiClassificationLevel(settings)).toBe(level),
);

it.each([
  ['HTTPS://www.Example.com/News/Today/?utm=1#top', 'example.com/news/today'],
  ['example.com.', 'example.com'],
  ['example.com?next=/home', 'example.com'],
  ['example.com#/a/b', 'example.com'],
  ['example.com//a///b/', 'example.com/a/b'],
  ['docs.example.co.uk', 'docs.example.co.uk'],
  ['slack', null],
  ['localhost:3000', null],
  ['example.com:8080', null],
  ['192.168.0.1', null],
  ['my site.com', null],
  ['example.software', null],
])('the website rule of %j is %j', (text, rule) => expect(normalizeBlockPattern(text)).toBe(rule));

it.each([
  ['fiona.photography', 'fiona.photography'],
  ['HTTPS://www.Bücher.de/Neu?x=1', 'bücher.de'],
  ['localhost:3000', 'localhost:3000'],
  ['https://ada:x@mybank.com:8443/a', 'mybank.com:8443'],
  ['192.168.0.1', '192.168.0.1'],
  ['*.mybank.com', 'mybank.com'],
  ['http://[::1]:8080/', '[::1]:8080'],
  ['view-source:https://example.com/a', 'example.com'],
  ['http://wiki/', 'wiki'],
  ['example.com.', 'example.com'],
  ['slack', null],
  ['my site.com', null],
  ['a..b', null],
  ['x.com:99999', null],
  ['', null],
])('the site to exclude in %j is %j', (text, site) => expect(excludedSiteOf(text)).toBe(site));

it.each([
  ['7:05', '07:05'],
  ['11:59', '11:59'],
  ['07:30', '07:30'],
  ['12:00', '08:00'],
  ['9:60', '08:00'],
  ['07:5', '08:00'],
  [' 7:05', '08:00'],
  [undefined, '08:00'],
])('the daily e-mail set to %j goes out at %s', (setting, time) =>
  expect(dailyEmailTime(setting)).toBe(time),
);

describe('a schedule', () => {
  const at = (hours: number, minutes: number) => new Date(2026, 2, 11, hours, minutes); // a Wednesday
  const workday = { startTime: 540, endTime: 1020, days: ['Wed'] };
  const overnight = { startTime: 1320, endTime: 120, days: ['Wed'] };

  it.each([
    ['starts with its first minute', workday, at(9, 0), true],
    ['ends after its last minute', workday, at(17, 1), false],
    ['rests on other days', { ...workday, days: ['Thu'] }, at(12, 0), false],
    ['runs all day when start and end are the same', { ...workday, endTime: 540 }, at(3, 0), true],
    ['runs past midnight', overnight, at(1, 59), true],
    ['pauses between the ends of a night', overnight, at(12, 0), false],
    ['covers nothing when malformed', { startTime: '9', endTime: 10, days: ['Wed'] }, at(9, 0), false],
    ['covers nothing when absent', null, at(9, 0), false],
  ])('%s', (_, schedule, now, active) => expect(isScheduleActiveNow(schedule, now)).toBe(active));
});
