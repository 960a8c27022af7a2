import { expect, it } from 'vitest';
import { findRunningApp, isAppListed } from './findRunningApp.ts';

it.each([
  ['Firefox', ['X', 'firefox'], 'firefox'],
  ['Steam', ['Steam Helper.exe', 'steam.exe'], 'steam.exe'],
  ['Code', ['Xcode', 'Visual Studio Code'], 'Visual Studio Code'],
  ['Firefox', ['X'], undefined],
  ['Code', ['Xcode'], undefined],
  ['Microsoft', ['Microsoft Word', 'Microsoft Excel'], undefined],
  ['X', ['Server for X'], undefined],
  ['.*', ['Notes', '+'], undefined],
])('takes %s among %j for %s', (wanted, names, found) => {
  const running = names.map((name) => ({ name }));
  expect(findRunningApp(running, wanted)?.name).toBe(found);
});

it.each([
  ['x', ['X', 'X.exe'], ['Xcode', 'Excel', 'Dropbox', 'Mac OS X Server']],
  ['Word', ['WORD', 'Microsoft Word'], ['1Password', 'WordPad', 'Crossword']],
  ['Chess.exe', ['chess', 'Battle Chess', 'Chess.com'], ['Chessmaster', 'Chess2']],
  ['Visual Studio', ['Visual Studio Code', 'visual-studio'], ['Visual Basic Studio', 'Studio']],
  ['Café', ['Cafe\u0301 Manager'], ['Cafe']],
  ['C++', ['c++'], ['C']],
  [' ', [], [' ', '', 'Notes']],
  ['--', ['--'], ['Notes']],
])('lists by "%s" the applications %j, and none of %j', (entry, listed, others) => {
  expect([...listed, ...others].filter((name) => isAppListed([entry], name))).toEqual(listed);
});
