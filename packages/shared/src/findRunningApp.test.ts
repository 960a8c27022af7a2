import { expect, it } from 'vitest';
import { findRunningApp } from './findRunningApp.ts';

it.each([
  ['Firefox', ['X', 'firefox'], 'firefox'],
  ['Steam', ['Steam Helper.exe', 'steam.exe'], 'steam.exe'],
  ['Code', ['Xcode', 'Visual Studio Code'], 'Visual Studio Code'],
  ['Firefox', ['X'], undefined],
  ['Code', ['Xcode'], undefined],
  ['Microsoft', ['Microsoft Word', 'Microsoft Excel'], undefined],
  ['.*', ['Notes', '+'], undefined],
])('takes %s among %j for %s', (wanted, names, found) => {
  const running = names.map((name) => ({ name }));
  expect(findRunningApp(running, wanted)?.name).toBe(found);
});
