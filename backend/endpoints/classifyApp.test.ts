import { expect, it } from 'vitest';
import { judgeApp } from './classifyApp.ts';

it.each([
  ['Steam', '', [], 'distract'],
  ['Discord', '', [], 'depends'],
  ['Discord', '', ['Group chats'], 'distract'],
  ['Slack', '', ['slack'], 'distract'],
  ['Preview', 'Fantasy football draft.pdf', ['fantasy football scores'], 'distract'],
  ['Preview', 'Credit scores.pdf', ['fantasy football scores'], 'focus'],
  ['Code', 'football.ts', ['Football'], 'focus'],
  ['Keynote', 'Plan', ['the', 'Games'], 'focus'],
])('judges %s showing "%s" under %j as %s', (appName, windowTitle, subjectiveBlockList, label) => {
  expect(judgeApp({ appName, windowTitle, subjectiveBlockList }).label).toBe(label);
});
