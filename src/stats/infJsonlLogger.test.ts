import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { InfJsonlLogger } from './infJsonlLogger.ts';

it('writes events in order, with their own time where they carry one, and drops what is no JSON', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const userDataDir = mkdtempSync(join(tmpdir(), 'trace-'));
  const log = new InfJsonlLogger({ userDataDir, now: () => 1000 });
  const cyclic: { evt: string; self?: unknown } = { evt: 'cyclic' };
  cyclic.self = cyclic;
  log.log({ evt: 'span_persisted', seconds: 90 });
  log.log(cyclic);
  log.log({ evt: 'old', ts: 5 });
  await log.idle();
  const lines = readFileSync(join(userDataDir, 'logs/task-inference.jsonl'), 'utf8').trimEnd().split('\n');
  expect(lines).toEqual(['{"ts":1000,"evt":"span_persisted","seconds":90}', '{"ts":5,"evt":"old"}']);
  expect(warn).toHaveBeenCalledWith('[taskInference logger] serialize failed:', expect.any(String));
  rmSync(userDataDir, { recursive: true, force: true });
});
