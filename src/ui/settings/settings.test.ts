import { expect, it } from 'vitest';
import { accountDisplayName } from '../account/index.ts';
import { dailyEmailTimeLabel, isNavTarget, mcpConfigSnippet, navTargetLabel } from './index.ts';

it.each([
  ['Ada Lovelace', 'countess@example.com', 'Ada'],
  ['  ', 'countess@example.com', 'countess'],
  [undefined, undefined, 'You'],
])('calls %j with the address %j %s', (fullName, email, name) => {
  expect(accountDisplayName(fullName, email)).toBe(name);
});

it('writes an AI client’s configuration', () => {
  expect(mcpConfigSnippet('workmosaic', { command: '/Applications/Workmosaic' })).toBe(`{
  "mcpServers": {
    "workmosaic": {
      "command": "/Applications/Workmosaic",
      "args": []
    }
  }
}`);
});

it('leads to the places that exist', () => {
  expect(
    ['settings', '/calendar', '/admin'].map((path) => [isNavTarget(path), navTargetLabel(path)]),
  ).toEqual([
    [true, 'Settings'],
    [true, 'Timeline'],
    [false, '/admin'],
  ]);
});

it('names the times of the daily e-mail', () => {
  expect(['06:00', '07:30'].map(dailyEmailTimeLabel)).toEqual(['6:00 AM', '07:30']);
});
