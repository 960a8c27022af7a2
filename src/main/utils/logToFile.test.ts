import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { expect, it } from 'vitest';
import { appendLogLine } from './logToFile.ts';

it('dates its lines and keeps the newer half of a long log', () => {
  const folder = mkdtempSync(`${tmpdir()}/plain-log-`);
  const path = `${folder}/blocking.log`;
  const now = new Date('2026-03-10T09:00:00.123Z');
  writeFileSync(path, `${'x'.repeat(99)}\n`.repeat(12_000));
  appendLogLine(path, 'Started', now);
  const lines = readFileSync(path, 'utf8').split('\n');
  rmSync(folder, { recursive: true });
  expect(lines.length).toBe(6_001);
  expect([lines[0], ...lines.slice(-2)]).toEqual(['x'.repeat(99), '[2026-03-10T09:00:00.123Z] Started', '']);
});
