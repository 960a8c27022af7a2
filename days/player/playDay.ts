import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { startDayBackend } from './backend.ts';
import { DayPlayer } from './dayPlayer.ts';
import type { RecordedDay } from './recordedDay.ts';
import { readTimeline, type TimelineEntry } from './timeline.ts';

/** Plays a day through the whole program. Only one at a time: the process plays the whole computer. */
export async function playDay(day: RecordedDay): Promise<TimelineEntry[]> {
  const folder = mkdtempSync(join(tmpdir(), 'workmosaic-day-'));
  let nowMs = day.start;
  const userFolder = join(folder, 'user');
  const backend = await startDayBackend(day, folder, () => nowMs);
  try {
    const player = new DayPlayer(day, {
      backend,
      folder: userFolder,
      onTimePasses: (untilMs) => {
        nowMs = untilMs;
      },
    });
    await player.begin();
    await player.live(day.events);
    await player.end();
    return readTimeline(userFolder).map((entry) => ({
      ...entry,
      account: player.accounts.get(entry.account) ?? entry.account,
    }));
  } finally {
    await backend.stop();
    rmSync(folder, { recursive: true, force: true });
  }
}
