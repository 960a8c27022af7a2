import { beforeEach, expect, it } from 'vitest';
import { untilIdle } from '../utils/testing/untilIdle.ts';
import type { WindowData } from './activeWindow.ts';
import { createWindowTitleReader } from './windowTitles.ts';

let now: number;
let reads: number[];
let shown: { ok: boolean; title: string };
let settings: Record<string, unknown>;
let isGranted: boolean;
let activeWindow: WindowData | null;

beforeEach(() => {
  now = 1_000_000;
  reads = [];
  shown = { ok: true, title: 'Plan' };
  settings = {};
  isGranted = true;
  activeWindow = { appName: 'Code', title: 'a.ts', processId: 7 };
});

const reader = (os: 'darwin' | 'win32' | 'linux') =>
  createWindowTitleReader({
    os,
    axHelper: {
      async getFocusedWindowTitle(pid) {
        reads.push(pid);
        return shown;
      },
    },
    activeWindowSync: () => activeWindow,
    permissionManager: { hasAccessibilityPermission: () => isGranted },
    services: { settingsManager: { settings } },
    now: () => now,
  });

it('answers the last title on macOS and reads the next one behind it', async () => {
  const titleOf = reader('darwin')!;
  /** What is answered now, once the reads before it are done. */
  const ask = async (appName: string, afterSec = 0) => {
    await untilIdle();
    now += afterSec * 1000;
    return titleOf(appName, 7);
  };
  expect([await ask('Notes'), await ask('Notes'), await ask('Notes', 20)]).toEqual(['', 'Plan', 'Plan']);
  expect(reads).toEqual([7]);
  shown = { ok: false, title: '' };
  expect([await ask('Notes', 1), await ask('Notes')]).toEqual(['Plan', 'Plan']);
  expect(reads).toEqual([7, 7]);
  expect([await ask('Notes', -3600), reads.length]).toEqual(['Plan', 3]);
  titleOf.forget?.();
  expect(await ask('Notes')).toBe('');
  // Notes has ended, and its number went to another application.
  expect(await ask('Mail')).toBe('');
  expect(titleOf('Mail', null)).toBe('');
});

it.each([
  ['without the permission', { isGranted: false }, false],
  ['by default', {}, true],
  ['without any consent', { settings: { read_coding_agent_history: false } }, false],
  [
    'when applications are judged by title',
    { settings: { read_coding_agent_history: false, ai_classification_level: 'app_name_title' } },
    true,
  ],
  [
    'when the screen may be read',
    { settings: { read_coding_agent_history: false, read_screen_text: true } },
    true,
  ],
])('reads titles on macOS %s: %j %s', (_case, state, mayRead) => {
  ({ isGranted = isGranted, settings = settings } = state as never);
  reader('darwin')!('Notes', 7);
  expect(reads).toHaveLength(mayRead ? 1 : 0);
});

it("answers only the asked process's title on Windows", () => {
  const titleOf = reader('win32')!;
  expect([titleOf('Code', 7), titleOf('Code', null), titleOf('Code', 8)]).toEqual(['a.ts', 'a.ts', '']);
  activeWindow = null;
  expect(titleOf('Code', 7)).toBe('');
  expect(reader('linux')).toBeUndefined();
});
