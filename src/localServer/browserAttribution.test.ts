import { beforeEach, expect, it } from 'vitest';
import { HINT_TTL_MS, markBrowserOpenedForInstall, resolveBrowser } from './browserAttribution.ts';

let nowMs = 0;
// Hints live as long as the process: each test begins after those of the one before.
beforeEach(() => {
  nowMs += 10 * HINT_TTL_MS;
});

const resolve = (info: unknown, running: string[] = [], fallback = 'Google Chrome') =>
  resolveBrowser(info, fallback, { nowMs, getRunningBrowsers: () => running });

const reportsChrome = { browser: 'Google Chrome' };

it.each([
  ['nothing, by socket', undefined, [], 'Google Chrome', 'Google Chrome'],
  ['nothing, by polling', undefined, [], 'Safari', 'Safari'],
  ['an unknown browser, by polling', { browser: 'unknown' }, ['Comet'], 'Safari', 'Safari'],
  ['its name', { browser: 'Firefox' }, ['Comet'], 'Google Chrome', 'Firefox'],
  ['what it was told', { ...reportsChrome, claimedBrowser: ' Dia ' }, ['Comet'], 'Google Chrome', 'Dia'],
  ['Chrome while only Comet runs', reportsChrome, ['Safari', 'Comet'], 'Google Chrome', 'Comet'],
  [
    'Chrome while Chrome runs too',
    reportsChrome,
    ['Google Chrome', 'Comet'],
    'Google Chrome',
    'Google Chrome',
  ],
  ['Chrome while two can be meant', reportsChrome, ['Comet', 'Dia'], 'Google Chrome', 'Google Chrome'],
  ['Chrome, by polling', reportsChrome, ['Dia'], 'Safari', 'Dia'],
  ['something unreadable', { browser: 5, claimedBrowser: {} }, [], 'Google Chrome', 'Google Chrome'],
])('an extension that reports %s', (_, info, running, fallback, browser) => {
  expect(resolve(info, running, fallback)).toBe(browser);
});

it('takes the browser whose install page was opened last, once and for a short time', () => {
  markBrowserOpenedForInstall('Comet', nowMs - 30_000);
  markBrowserOpenedForInstall('Dia', nowMs - 20_000);
  markBrowserOpenedForInstall('Atlas', nowMs - HINT_TTL_MS - 1000);
  expect([1, 2, 3].map(() => resolve(reportsChrome))).toEqual(['Dia', 'Comet', 'Google Chrome']);
});

it('never gives one extension the name of a browser whose own names itself', () => {
  markBrowserOpenedForInstall('Google Chrome', nowMs);
  for (const browser of ['Microsoft Edge', 'Firefox', 'Safari', '', null]) {
    markBrowserOpenedForInstall(browser, nowMs + 1);
  }
  expect(resolve(reportsChrome)).toBe('Google Chrome');
});

it('goes on when nobody can say what runs', () => {
  const getRunningBrowsers = () => {
    throw new Error('no process list');
  };
  expect(resolveBrowser(reportsChrome, 'Google Chrome', { nowMs, getRunningBrowsers })).toBe('Google Chrome');
});
