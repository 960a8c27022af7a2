import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { shiftDateKey } from '@workmosaic/shared';
import Database from 'better-sqlite3';
import type { AnswerOf } from '../../src/bridge/channels.ts';
import { formatDayInTz } from '../../src/utils/dayInTz.ts';
import type { DayPlayer } from './dayPlayer.ts';
import type { RecordedDay } from './recordedDay.ts';

/** What the pages of the signed-in person would show of the recorded days. */
export async function askResults(player: DayPlayer, { start, timezone }: RecordedDay) {
  const [from, to] = [new Date(start), new Date(player.clock.now())];
  // Over the date line, the person may have come into the day before the first one, or after the last.
  const days = {
    fromDate: shiftDateKey(formatDayInTz(from, timezone), -1),
    toDate: shiftDateKey(formatDayInTz(to, timezone), 1),
  };
  const instants = { from: from.toISOString(), to: to.toISOString() };
  const { entries } = (await player.ask('done:getRangeEntries', days)) as AnswerOf<'done:getRangeEntries'>;
  const { blockEvents } = (await player.ask('stats:fetchRange', instants)) as AnswerOf<'stats:fetchRange'>;
  const { links } = (await player.ask(
    'workItems:linksForRange',
    days,
  )) as AnswerOf<'workItems:linksForRange'>;
  return { done: entries, blocks: blockEvents, links };
}

export function readPushes(userDataDir: string): Record<string, unknown>[] {
  const path = join(userDataDir, 'work-outcomes.sqlite');
  if (!existsSync(path)) return [];
  const db = new Database(path, { readonly: true });
  try {
    return db.prepare<[], Record<string, unknown>>('SELECT * FROM work_outcomes').all();
  } finally {
    db.close();
  }
}

/** What the background process told analytics, the oldest first. */
export async function readEvents(backendUrl: string) {
  const answer = await fetch(`${backendUrl}/events`, { headers: { Accept: 'application/json' } });
  const events = (await answer.json()) as {
    event: string;
    timestamp: string;
    properties: Record<string, unknown>;
  }[];
  return events.reverse();
}

/** The oldest first. */
export async function readMails(backendUrl: string): Promise<Record<string, unknown>[]> {
  const answer = await fetch(`${backendUrl}/mails`, { headers: { Accept: 'application/json' } });
  return ((await answer.json()) as Record<string, unknown>[]).reverse();
}
