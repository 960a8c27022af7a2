import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished, vi } from 'vitest';
import { startBackend } from '../backend/server.ts';
import { startOnFake } from '../src/main/startOnFake.ts';
import { JumpingClock } from '../src/main/utils/jumpingClock.ts';

const STEP_MS = 5000;

export interface ProgramOptions {
  os?: 'darwin' | 'win32';
  startAt?: string;
}

/** The whole program with its backend, at a computer that a test plays. Time passes only when the test says so. */
export async function aRunningProgram({
  os = 'darwin',
  startAt = '2026-03-10T09:00:00Z',
}: ProgramOptions = {}) {
  const clock = new JumpingClock(Date.parse(startAt));
  const folder = mkdtempSync(join(tmpdir(), 'whole-program-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const backend = await startBackend({ port: 0, dataFolder: join(folder, 'backend'), now: clock.now });
  onTestFinished(() => backend.stop());
  process.env.SUPABASE_URL = backend.url;
  process.env.SUPABASE_ANON_KEY = backend.anonKey;
  const requestsEnded = followRequests();

  const program = await startOnFake({ os, clock, userData: join(folder, 'user') });
  return {
    ...program,
    clock,
    signUp: (email: string) => program.ask('auth:signUp', email, 'correct horse battery'),
    /** Lets time pass in small steps; each ends when what it set going has been answered. */
    async live(minutes: number): Promise<void> {
      for (const endMs = clock.now() + minutes * 60_000; clock.now() < endMs; ) {
        await clock.advanceTo(Math.min(endMs, clock.now() + STEP_MS));
        await requestsEnded();
      }
    },
  };
}

/** Requests take real time, which the program's clock knows nothing of. */
function followRequests(): () => Promise<void> {
  const running = new Set<Promise<unknown>>();
  const realFetch = globalThis.fetch;
  vi.spyOn(globalThis, 'fetch').mockImplementation((...request) => {
    const answer = realFetch(...request);
    const ended = answer.then(
      (response) => response.clone().arrayBuffer(),
      () => undefined,
    );
    running.add(ended);
    void ended.finally(() => running.delete(ended)).catch(() => undefined);
    return answer;
  });
  return async () => {
    while (running.size > 0) {
      await Promise.allSettled(running);
      await new Promise((resolve) => setImmediate(resolve));
    }
  };
}
