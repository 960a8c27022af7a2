import { join, resolve } from 'node:path';
import type { RunningBackend } from '../../backend/server.ts';
import { startDayBackend } from './backend.ts';
import { endingAt } from './endingAt.ts';
import { playEvents } from './playDay.ts';
import { readRecordedDay } from './recordedDay.ts';

export interface UntilNowOptions {
  /** The recording; by default the week. */
  path?: string;
  onNewDay?: (instantMs: number) => void;
}

/**
 * Plays a recording, shifted to end now, into a data folder with which the workbench can go on. The backend that served
 * it runs on, in real time, and this process's environment names both for whatever it starts.
 */
export async function playUntilNow(folder: string, options: UntilNowOptions = {}): Promise<RunningBackend> {
  const { path = resolve(import.meta.dirname, '../week.json'), onNewDay } = options;
  const week = endingAt(readRecordedDay(path), new Date(), Intl.DateTimeFormat().resolvedOptions().timeZone);
  let playedMs: number | null = week.start;
  const backend = await startDayBackend(week, folder, () => playedMs ?? Date.now());
  let lastDay: number | undefined;
  const player = await playEvents(week, join(folder, 'colleagues'), {
    backend,
    folder,
    installsApplications: true,
    onTimePasses(untilMs) {
      playedMs = untilMs;
      const day = new Date(untilMs).getDay();
      if (day !== lastDay) onNewDay?.(untilMs);
      lastDay = day;
    },
  });
  await player.quit();
  playedMs = null;
  Object.assign(process.env, { WORKBENCH_DATA: folder, WORKBENCH_OS: week.platform });
  return backend;
}
