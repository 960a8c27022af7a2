import { ONE_DAY_MS } from '@workmosaic/shared';
import type { RecordedDay } from './recordedDay.ts';

/**
 * A recording that starts at a midnight, moved so that its last day is today and ends now. The earlier days keep their
 * times of day. Of a last day that would begin before midnight, the end is left out.
 */
export function endingAt(recording: RecordedDay, now: Date, timezone: string): RecordedDay {
  const endAt = recording.events.find(({ end }) => end)!.at;
  const earlierDays = Math.floor(endAt / ONE_DAY_MS);
  const lastMidnightAt = earlierDays * ONE_DAY_MS;
  const midnight = (daysAgo: number) =>
    new Date(now.getFullYear(), now.getMonth(), now.getDate() - daysAgo).getTime();
  const start = midnight(earlierDays);
  const nowAt = now.getTime() - start;
  const firstOfLastDay = recording.events.find(({ at }) => at >= lastMidnightAt)!.at;
  const shiftMs = Math.max(nowAt - endAt, midnight(0) - start - firstOfLastDay);
  const events = recording.events
    .filter(({ end }) => !end)
    .map((event) => (event.at < lastMidnightAt ? event : { ...event, at: event.at + shiftMs }))
    .filter(({ at }) => at < nowAt);
  return { ...recording, timezone, start, events: [...events, { at: nowAt, end: true }] };
}
