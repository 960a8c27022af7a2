import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { endpointModules } from '../../backend/endpoints/index.ts';
import { inferTaskEndpoints } from '../../backend/endpoints/inferTask.ts';
import { startBackend } from '../../backend/server.ts';
import { DayPlayer } from './dayPlayer.ts';
import { Network } from './network.ts';
import type { RecordedDay } from './recordedDay.ts';
import { readTimeline, type TimelineEntry } from './timeline.ts';

/** Plays a day through the whole program. Only one at a time: the process plays the whole computer. */
export async function playDay(day: RecordedDay): Promise<TimelineEntry[]> {
  const folder = mkdtempSync(join(tmpdir(), 'workmosaic-day-'));
  process.env.TZ = day.timezone;
  let now = () => day.start;
  const backend = await startBackend({
    port: 0,
    dataFolder: join(folder, 'backend'),
    now: () => now(),
    modules: endpointModules.map((module) =>
      module === inferTaskEndpoints ? (added) => inferTaskEndpoints(added, day.labels) : module,
    ),
  });
  process.env.SUPABASE_URL = backend.url;
  process.env.SUPABASE_ANON_KEY = backend.anonKey;
  const network = new Network(backend.url);
  const disconnect = network.connect();
  const userFolder = join(folder, 'user');
  const player = new DayPlayer(day, { network, folder: userFolder });
  now = player.clock.now;
  try {
    await player.play();
    return readTimeline(userFolder, player.accounts);
  } finally {
    disconnect();
    await backend.stop();
    rmSync(folder, { recursive: true, force: true });
  }
}
