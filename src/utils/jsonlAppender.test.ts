import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ONE_DAY_MS } from '@workmosaic/shared';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { RotatingJsonlAppender, type RotatingJsonlAppenderOptions } from './jsonlAppender.ts';

const nowMs = Date.UTC(2026, 2, 10, 9);
let folder: string;
let filePath: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'jsonl-'));
  filePath = join(folder, 'logs', 'events.jsonl');
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

const line = (n: number) => `${JSON.stringify({ ts: nowMs, n })}\n`;
const open = (options: Partial<RotatingJsonlAppenderOptions> = {}) =>
  new RotatingJsonlAppender({ filePath, maxBytes: 2 * line(0).length, now: () => nowMs, ...options });
const leave = (content: string) => {
  mkdirSync(join(folder, 'logs'), { recursive: true });
  writeFileSync(filePath, content);
};
const live = () => readFileSync(filePath, 'utf8');
const older = () => readFileSync(`${filePath}.1`, 'utf8');

it('keeps the order of its lines and one older generation', async () => {
  const log = open();
  for (let n = 0; n < 5; n++) void log.append(line(n));
  await log.idle();
  expect({ live: live(), older: older() }).toEqual({ live: line(4), older: line(2) + line(3) });
});

it('counts what an earlier run left in the file', async () => {
  leave(line(0) + line(1));
  await open().append(line(2));
  expect({ live: live(), older: older() }).toEqual({ live: line(2), older: line(0) + line(1) });
});

it('starts a fresh line after a run that was killed in the middle of one', async () => {
  leave(`${line(0)}{"ts":17`);
  await open({ maxBytes: 1000 }).append(line(1));
  expect(live()).toBe(`${line(0)}{"ts":17\n${line(1)}`);
});

it.each([
  {
    case: 'the newest record',
    content: `{"ts":${nowMs - 15 * ONE_DAY_MS}}\n`,
    modifiedMs: nowMs,
    moved: true,
  },
  { case: 'the file time', content: 'no time\n', modifiedMs: nowMs - 15 * ONE_DAY_MS, moved: true },
  { case: 'a recent record', content: line(0), modifiedMs: nowMs - 15 * ONE_DAY_MS, moved: false },
])('judges the age of a log by $case', ({ content, modifiedMs, moved }) => {
  leave(content);
  utimesSync(filePath, modifiedMs / 1000, modifiedMs / 1000);
  open();
  expect(existsSync(filePath)).toBe(!moved);
  expect(existsSync(`${filePath}.1`)).toBe(moved);
});

it('goes on in the live file when that cannot be moved, and tries again', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  const log = open({ label: 'test' });
  log.appendSync(line(0) + line(1));
  // A folder in the place of the staged file makes the move fail, like a file that somebody holds open.
  mkdirSync(`${filePath}.1.new`);
  await log.append(line(2));
  expect(live()).toBe(line(0) + line(1) + line(2));
  expect(warn).toHaveBeenCalledWith('[test] rotate failed:', expect.any(String));
  rmSync(`${filePath}.1.new`, { recursive: true });
  await log.append(line(3));
  expect({ live: live(), older: older() }).toEqual({ live: line(3), older: line(0) + line(1) + line(2) });
});

it('never fails into its caller', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  writeFileSync(join(folder, 'logs'), 'a file where the folder should be');
  const log = open();
  await log.append(line(0));
  log.appendSync(line(1));
  expect(warn.mock.calls.map(([what]) => what)).toEqual([
    '[jsonl] mkdir failed:',
    '[jsonl] write failed:',
    '[jsonl] sync write failed:',
  ]);
});
