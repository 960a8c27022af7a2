import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ONE_MINUTE_MS } from '@workmosaic/shared';
import { onTestFinished } from 'vitest';
import { startBackend } from '../backend/server.ts';
import { Network } from '../days/player/network.ts';
import { type OtherComputer, passTogether, startOtherComputer } from '../days/player/otherComputer.ts';
import type { Setting } from '../days/player/recordedDay.ts';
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
  let isRunningTools = () => false;
  const network = new Network(backend);
  const clock = new JumpingClock(now(), () => network.isBusy() || isRunningTools());
  now = clock.now;

  const program = await startOnFake({ os, clock, userData: join(folder, 'user') });
  isRunningTools = program.isRunningTools;
  const others: OtherComputer[] = [];
  const self = { passUntil: (untilMs: number) => clock.advanceTo(untilMs) };
  return {
    ...program,
    backend,
    folder,
    clock,
    network,
    signUp: (email: string) => program.ask('auth:signUp', email, 'correct horse battery'),
    /** Time passes on every computer. */
    live: (minutes: number) =>
      passTogether([self, ...others], clock.now(), clock.now() + minutes * ONE_MINUTE_MS),
    /** One more computer on the same backend, where this person has just signed up. */
    async anotherComputer(account: string, differences: Partial<Setting> = {}) {
      const { timeZone: timezone } = program.desktop;
      const setting = { platform: os, timezone, start: clock.now(), settings: {}, ...differences };
      const userData = join(folder, `computer-${others.length + 2}`);
      const other = await startOtherComputer(setting, { backend, folder: userData, account });
      onTestFinished(() => other.switchOff());
      others.push(other);
      return { ...other, userData };
    },
  };
}
