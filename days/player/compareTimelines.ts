import { TASK_INFERENCE_CONFIG } from '@workmosaic/shared';
import type { TimelineEntry } from './timeline.ts';
import { timeOfDay } from './timeOfDay.ts';
import type { Gap } from './torturedDay.ts';

const STEP_MS = 5000;
/** Shorter differences don't count: so short a stretch may join either of its neighbours. */
const SHORTEST_MS = TASK_INFERENCE_CONFIG.MIN_CONTIGUOUS_WRITE_SEC * 1000;

/** Tells where two timelines of one day name different tasks, apart from the gaps. */
export function compareTimelines(
  expected: readonly TimelineEntry[],
  actual: readonly TimelineEntry[],
  gaps: readonly Gap[],
): string[] {
  const times = expected.flatMap(({ start, end }) => [Date.parse(start), Date.parse(end)]);
  const differences: { fromMs: number; toMs: number; names: string }[] = [];
  for (let ms = Math.min(...times); ms < Math.max(...times); ms += STEP_MS) {
    const [wanted, found] = [titleAt(expected, ms), titleAt(actual, ms)];
    if (wanted === found || gaps.some(({ fromMs, toMs }) => fromMs <= ms && ms <= toMs)) continue;
    const names = `${found ?? 'nothing'} in place of ${wanted ?? 'nothing'}`;
    const last = differences.at(-1);
    if (last?.names === names && last.toMs === ms) last.toMs += STEP_MS;
    else differences.push({ fromMs: ms, toMs: ms + STEP_MS, names });
  }
  return differences
    .filter(({ fromMs, toMs }) => toMs - fromMs >= SHORTEST_MS)
    .map(({ fromMs, toMs, names }) => `${timeOfDay(fromMs)} to ${timeOfDay(toMs)}: ${names}`);
}

/**
 * A call in a browser is named after its page. If the program was killed before the extension reported that, only the
 * browser's window tells of the call, and its title begins with the site's name.
 */
const NAME_PREFIX = /^(Mostly )?(Meet - )?/;

function titleAt(entries: readonly TimelineEntry[], ms: number): string | undefined {
  const entry = entries.find(({ start, end }) => Date.parse(start) <= ms && ms < Date.parse(end));
  return entry?.title.replace(NAME_PREFIX, '');
}
