import { mkdtempSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import { createFakePlatform, type FakePlatformOptions } from '../../platform/fake/createFakePlatform.ts';
import type { Platform } from '../../platform/platform.ts';
import type { Clock } from '../../utils/timers.ts';
import { type StartOptions, startWorkmosaic } from '../start.ts';

export interface FakeStartOptions extends FakePlatformOptions {
  clock?: Clock;
}

/** A computer in memory whose files go when the test ends. */
export function aComputer(options: FakePlatformOptions = {}) {
  // Nobody's real backend, unless the test brings one.
  process.env.SUPABASE_URL ??= 'http://127.0.0.1:1';
  const userData = options.userData ?? mkdtempSync(join(tmpdir(), 'workmosaic-'));
  // A write that the program began before it stopped may land while the folder is being emptied.
  onTestFinished(() => rm(userData, { recursive: true, force: true, maxRetries: 10 }));
  return createFakePlatform({ ...options, userData });
}

/** Starts the program and sees to it that neither its start nor its services outlive the test. */
export function startForTest(platform: Platform, options: StartOptions = {}) {
  const program = startWorkmosaic(platform, { extensionPorts: [0], ...options })!;
  onTestFinished(async () => {
    await program.started;
    await program.stop();
  });
  return program;
}

/** Runs the whole background process in memory, for tests. */
export async function startOnFake({ clock, ...options }: FakeStartOptions = {}) {
  const fake = aComputer({ ...options, clock });
  const program = startForTest(fake.platform, { clock });
  await program.started;
  // A new installation is welcomed on the maker's site.
  fake.state.opened.length = 0;
  return { ...fake, program, mainState: program.state, window: fake.windows[0]! };
}
