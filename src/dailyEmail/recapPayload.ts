import { dailyEmailTime, dayKeyInZone, type Settings, shiftDateKey, sumOf } from '@workmosaic/shared';
import type { TaskEventStore } from '../stats/index.ts';
import { buildDailyEmailBlocks, MIN_ACTIVE_MINUTES } from '../teams/index.ts';
import { resolveTimezone } from '../utils/dayInTz.ts';
import { buildRecap } from './recap.ts';

export type RecapStore = Pick<TaskEventStore, 'getDayDone' | 'selectLocalDateRange' | 'readDoneEntries'>;

export function yesterdayOf(settings: Partial<Settings> | null, nowMs: number): string {
  return shiftDateKey(dayKeyInZone(nowMs, resolveTimezone(settings)), -1);
}

/** Yesterday's mail; null for a thin day, and for one whose list is not final yet. Throws when the store fails. */
export function recapPayload(
  store: RecapStore,
  userId: string,
  settings: Partial<Settings>,
  nowMs: number,
  { requireReady = true } = {},
) {
  const localDate = yesterdayOf(settings, nowMs);
  if (requireReady && !store.getDayDone({ userId, localDate })?.ready) return null;
  const { data: rows, error } = store.selectLocalDateRange({
    userId,
    fromDate: localDate,
    toDate: localDate,
  });
  if (error) throw new Error(error.message);
  const blocks = buildDailyEmailBlocks(rows, null, nowMs);
  if (sumOf(blocks, (block) => block.active_minutes) < MIN_ACTIVE_MINUTES) return null;
  const finished = store.readDoneEntries(userId, localDate);
  if (finished.error) throw new Error(finished.error.message);
  return {
    local_date: localDate,
    tz: resolveTimezone(settings),
    send_time: dailyEmailTime(settings.daily_email_time),
    blocks,
    recap: buildRecap(finished.data, rows),
  };
}
