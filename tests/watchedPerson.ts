import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ONE_MINUTE_MS } from '@workmosaic/shared';
import { onTestFinished } from 'vitest';
import { startBackend } from '../backend/server.ts';
import { DayPlayer, type DayPlayerOptions } from '../days/player/dayPlayer.ts';
import type { Setting } from '../days/player/recordedDay.ts';

export interface SentRequest {
  url: string;
  body: string;
  isAnswered: boolean;
}

/** Somebody who has signed in to the whole program, and every request that it makes. */
export async function aWatchedPerson({
  platform,
  settings,
  ...options
}: Pick<Setting, 'platform' | 'settings'> & Pick<DayPlayerOptions, 'installsApplications'>) {
  const root = mkdtempSync(join(tmpdir(), 'watched-person-'));
  const folder = join(root, 'user');
  const start = Date.parse('2026-03-10T09:00:00Z');
  let now = () => start;
  const backend = await startBackend({ port: 0, dataFolder: join(root, 'backend'), now: () => now() });
  const realFetch = globalThis.fetch;
  const player = new DayPlayer(
    { platform, timezone: 'UTC', start, settings },
    { backend, folder, ...options },
  );
  now = player.clock.now;
  onTestFinished(async () => {
    await player.quit();
    await backend.stop();
    globalThis.fetch = realFetch;
    rmSync(root, { recursive: true, force: true, maxRetries: 10 });
  });

  const requests: SentRequest[] = [];
  const { fetch } = globalThis;
  globalThis.fetch = async (target, init) => {
    const request = { url: String(target), body: String(init?.body), isAnswered: false };
    requests.push(request);
    const answer = await fetch(target, init);
    request.isAnswered = true;
    return answer;
  };
  await player.begin();
  return {
    player,
    requests,
    live: (minutes: number) => player.passUntil(player.clock.now() + minutes * ONE_MINUTE_MS),
    /** The program's files. */
    folder,
    /** Its files and those of its backend. */
    root,
  };
}
