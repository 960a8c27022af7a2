import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ONE_MINUTE_MS } from '@workmosaic/shared';
import { onTestFinished } from 'vitest';
import { startBackend } from '../backend/server.ts';
import { Network } from '../days/player/network.ts';
import { startOnFake } from '../src/main/testing/startOnFake.ts';
import { JumpingClock } from '../src/utils/testing/jumpingClock.ts';

export interface ProgramOptions {
  os?: 'darwin' | 'win32';
  startAt?: string;
}

/** The whole program with its backend, at a computer that a test plays. Time passes only when the test says so. */
export async function aRunningProgram({
  os = 'darwin',
  startAt = '2026-03-10T09:00:00Z',
}: ProgramOptions = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'whole-program-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  let now = () => Date.parse(startAt);
  const backend = await startBackend({ port: 0, dataFolder: join(folder, 'backend'), now: () => now() });
  onTestFinished(() => backend.stop());
  const network = new Network(backend);
  const clock = new JumpingClock(now(), network.isBusy);
  now = clock.now;

  const program = await startOnFake({ os, clock, userData: join(folder, 'user') });
  return {
    ...program,
    clock,
    network,
    signUp: (email: string) => program.ask('auth:signUp', email, 'correct horse battery'),
    live: (minutes: number) => clock.advanceTo(clock.now() + minutes * ONE_MINUTE_MS),
  };
}
