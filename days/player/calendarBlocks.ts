import { dayKeyInZone } from '@workmosaic/shared';
import type { AnswerOf } from '../../src/bridge/channels.ts';
import { buildRangeBlocks } from '../../src/ui/timeline/dayBlocks.ts';
import type { DayPlayer } from './dayPlayer.ts';

export interface ShownBlock {
  title: string;
  startMs: number;
  endMs: number;
}

/** What the calendar of the signed-in person draws of some time. */
export async function calendarBlocks(
  player: DayPlayer,
  { fromMs, toMs, timezone }: { fromMs: number; toMs: number; timezone: string },
): Promise<ShownBlock[]> {
  const [from, to] = [fromMs, toMs].map((ms) => new Date(ms).toISOString());
  const [fromDate, toDate] = [fromMs, toMs].map((ms) => dayKeyInZone(ms, timezone));
  const { taskEvents } = (await player.ask('stats:fetchRange', { from, to })) as AnswerOf<'stats:fetchRange'>;
  const { days, edits } = (await player.ask('tasks:runsForRange', {
    fromDate,
    toDate,
  })) as AnswerOf<'tasks:runsForRange'>;
  const blocks = buildRangeBlocks(days, taskEvents, Object.keys(days), timezone, edits);
  return blocks.map(({ title, start_ms, end_ms }) => ({ title, startMs: start_ms, endMs: end_ms }));
}
