import { expect, it } from 'vitest';
import { browserNamesMatch, canonicalBrowserName, isBrowserApp } from './browsers.ts';

it.each([
  ['Google Chrome', 'Google Chrome'],
  ['chrome', 'Google Chrome'],
  ['msedge', 'Microsoft Edge'],
  ['google-chrome-stable', 'Google Chrome'],
  ['Opera GX', 'Opera'],
  ['ChatGPT Atlas', 'Atlas'],
  ['chromium', 'Chromium'],
  ['Google Chrome Canary', 'Google Chrome'],
  ['Firefox Developer Edition', 'Firefox'],
  ['Safari Technology Preview', 'Safari'],
  ['Canary', null],
  ['Chrome.exe', null],
  ['Obsidian', null],
  ['', null],
  [7, null],
])('knows %j as %s', (reported, name) => {
  expect(canonicalBrowserName(reported)).toBe(name);
  expect(isBrowserApp(reported)).toBe(name !== null);
});

it('matches names of one browser loosely', () => {
  const pairs = [
    ['Opera', 'Opera GX'],
    ['chrome', 'Google Chrome'],
    ['ARC', 'arc'],
    ['', 'Arc'],
    [null, null],
    ['Arc', 'Dia'],
  ];
  expect(pairs.map(([a, b]) => browserNamesMatch(a, b))).toEqual([true, true, true, false, false, false]);
});
