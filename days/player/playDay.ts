import { mkdtempSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { startDayBackend } from './backend.ts';
import { Colleagues } from './colleagues.ts';
import { DayPlayer, type DayPlayerOptions } from './dayPlayer.ts';
import { passTogether } from './otherComputer.ts';
import { fillIn } from './placeholders.ts';
import type { RecordedDay } from './recordedDay.ts';
import { askResults, readEvents, readMails, readPushes } from './results.ts';
import { readTimeline } from './timeline.ts';

export type DayResults = Awaited<ReturnType<typeof playDay>>;

/**
 * Plays a day through the whole program, and answers everything that it left. Only one at a time: the process plays the
 * whole computer. `beforeQuit` sees the program as the day has left it.
 */
export async function playDay(day: RecordedDay, beforeQuit?: (player: DayPlayer) => Promise<unknown>) {
  const folder = mkdtempSync(join(tmpdir(), 'workmosaic-day-'));
  let nowMs = day.start;
  const userFolder = join(folder, 'user');
  const backend = await startDayBackend(day, folder, () => nowMs);
  try {
    const player = await playEvents(day, join(folder, 'colleagues'), {
      backend,
      folder: userFolder,
      onTimePasses: (untilMs) => {
        nowMs = untilMs;
      },
    });
    await player.leave();
    const { done, blocks, links } = await askResults(player, day);
    await beforeQuit?.(player);
    await player.quit();
    const timeline = readTimeline(userFolder).map((entry) => ({
      ...entry,
      account: player.accounts.get(entry.account) ?? entry.account,
    }));
    const [pushes, mails] = [readPushes(userFolder), await readMails(backend.url)];
    return {
      timeline,
      done,
      blocks,
      links,
      pushes,
      mails,
      events: await readEvents(backend.url),
      notices: player.notices,
    };
  } finally {
    await backend.stop();
    // A program that failed holds its files open still. Windows then removes none, and that must not hide the failure.
    await rm(folder, { recursive: true, force: true }).catch(() => undefined);
  }
}

/** Plays the person and their colleagues until the recording's end; the person's program is running still. */
export async function playEvents(
  day: RecordedDay,
  colleaguesFolder: string,
  options: DayPlayerOptions,
): Promise<DayPlayer> {
  const player = new DayPlayer(day, options);
  const colleagues = new Colleagues(day, colleaguesFolder, options.backend);
  const answers: Record<string, unknown> = {};
  let nowMs = day.start;

  try {
    await player.begin();
    for (const event of day.events) {
      await passTogether([player, ...colleagues.computers()], nowMs, day.start + event.at);
      nowMs = day.start + event.at;
      if (event.end) break;
      const answer = await (event.who ? await colleagues.computerOf(event.who, nowMs) : player).happen(
        fillIn(event, answers),
      );
      if (event.as) answers[event.as] = answer;
    }
    return player;
  } finally {
    await colleagues.switchOff();
  }
}
