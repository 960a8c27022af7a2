import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { InfJsonlLogger } from './infJsonlLogger.ts';

it('writes events in order, with their own time where they carry one, and drops what is no JSON', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const userDataDir = mkdtempSync(join(tmpdir(), 'trace-'));
  const log = new InfJsonlLogger({ userDataDir });
  const cyclic: { evt: string; self?: unknown } = { evt: 'cyclic' };
  cyclic.self = cyclic;
  const before = Date.now();
  log.log({ evt: 'span_persisted', seconds: 90 });
  log.log(cyclic);
  log.log({ evt: 'old', ts: 5 });
  await log.idle();
  const lines = readFileSync(join(userDataDir, 'logs/task-inference.jsonl'), 'utf8').trimEnd().split('\n');
  expect(lines[0]).toMatch(/^\{"ts":\d+,"evt":"span_persisted","seconds":90\}$/);
  expect(JSON.parse(lines[0]).ts).toBeGreaterThanOrEqual(before);
  expect(lines.slice(1)).toEqual(['{"ts":5,"evt":"old"}']);
  expect(warn).toHaveBeenCalledWith('[taskInference logger] serialize failed:', expect.any(String));
  rmSync(userDataDir, { recursive: true, force: true });
});
