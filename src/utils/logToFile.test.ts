import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { expect, it } from 'vitest';
import { appendLogLine } from './logToFile.ts';

const STARTED = '[2026-03-10T09:00:00.123Z] Started';

function linesAfterStart(before: string): string[] {
  const folder = mkdtempSync(`${tmpdir()}/plain-log-`);
  const path = `${folder}/blocking.log`;
  writeFileSync(path, before);
  appendLogLine(path, 'Started', new Date('2026-03-10T09:00:00.123Z'));
  const lines = readFileSync(path, 'utf8').split('\n');
  rmSync(folder, { recursive: true });
  return lines;
}

it('dates its lines and keeps the newer half of a long log', () => {
  const lines = linesAfterStart(`${'x'.repeat(99)}\n`.repeat(12_000));
  expect(lines.length).toBe(6_001);
  expect([lines[0], ...lines.slice(-2)]).toEqual(['x'.repeat(99), STARTED, '']);
});

it('starts a fresh line after one that was cut off', () => {
  expect(linesAfterStart('[2026-03')).toEqual(['[2026-03', STARTED, '']);
});
