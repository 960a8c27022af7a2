import {
  activeSecondsOf,
  groupBy,
  markdownLine,
  markdownText,
  ONE_MINUTE_MS,
  pluralize,
  rowExtent,
  sumOf,
} from '@workmosaic/shared';
import { sumWorkedMs } from '../../done/index.ts';
import { foldBySource, type ThreadsResult, topByDay, type WorkThread } from '../../stats/index.ts';
import { byText } from '../../utils/byText.ts';
import { type Block, hasStart } from './blocks.ts';
import { fmtMinutes, fmtSeconds, paragraphs, shortened, tableLines } from './format.ts';

const REP_CHARS = 220;
const THREAD_LABELS = 3;
const FOLD_SOURCES = 8;

export const THREADS_GLOSS =
  'Worked is wall-clock time in tracked sittings; active is the input-verified subset, and every figure below is active time. A thread is one piece of work grouped by where it happened (a chat, a channel, a document, a page), not by task label; the labels it wore are listed.';

export const allThreads = ({ threads, folded }: ThreadsResult) => [...threads, ...folded];

/** The totals of one person's blocks. */
export interface Totals {
  workedMs: number;
  sec: number;
  days: Map<string, { sec: number; blocks: number }>;
}

export function totalsOf(blocks: readonly Block[]): Totals {
  const days: Totals['days'] = new Map();
  for (const [day, ofDay] of groupBy(blocks, (block) => block.local_date ?? ''))
    days.set(day, { sec: sumOf(ofDay, activeSecondsOf), blocks: ofDay.length });
  // Blocks come by day, and whoever flies over the date line lives through an earlier day after a later one.
  const extents = blocks.filter(hasStart).map(rowExtent);
  return {
    workedMs: sumWorkedMs(extents.sort((a, b) => a.start - b.start)),
    sec: sumOf(days.values(), ({ sec }) => sec),
    days,
  };
}

/** The line with the hours of all people together: an hour in which two of them worked counts twice. */
export function workedLine(people: readonly Totals[], across: string, tz: string): string {
  const workedMinutes = sumOf(people, ({ workedMs }) => workedMs) / ONE_MINUTE_MS;
  const active = fmtSeconds(sumOf(people, ({ sec }) => sec));
  const days = new Set(people.flatMap((person) => [...person.days.keys()]));
  return `Worked: ${fmtMinutes(workedMinutes)} (${active} active) across ${across} over ${pluralize(days.size, 'day')} (${tz})`;
}

/** Empty for a single day. */
export function daysSection(people: readonly Totals[], threads: readonly WorkThread[]): string {
  const days = [
    ...groupBy(
      people.flatMap((person) => [...person.days]),
      ([day]) => day,
    ),
  ].sort(([a], [b]) => byText(a, b));
  if (days.length < 2) return '';
  const top = topByDay(threads);
  const rows = days.map(([day, ofPeople]) => [
    day,
    fmtSeconds(sumOf(ofPeople, ([, { sec }]) => sec)),
    sumOf(ofPeople, ([, { blocks }]) => blocks),
    top.get(day)?.key ?? '-',
  ]);
  return paragraphs('## Days', tableLines(['Date', 'Active', 'Blocks', 'Top thread'], rows));
}

export function threadsBody({ threads, folded, glanceSec }: ThreadsResult): string {
  return paragraphs(
    threads.length > 0
      ? threads.flatMap(threadLines)
      : 'No thread recurred across days, came back three times, or ran 15 minutes.',
    folded.length > 0 && foldLine(folded),
    glanceSec > 0 && `${fmtSeconds(glanceSec)} in blocks with no described source.`,
  );
}

function threadLines({ key, sec, days, blocks, labels, rep }: WorkThread): string[] {
  const longestFirst = [...labels].sort(([, a], [, b]) => b - a).map(([label]) => label);
  const parts = [`**${markdownText(key)}**`, fmtSeconds(sec), `${days.size}d`, pluralize(blocks, 'block')];
  if (longestFirst.length > 1) {
    const more = longestFirst.length > THREAD_LABELS ? ` +${longestFirst.length - THREAD_LABELS}` : '';
    parts.push(`labels: ${markdownText(longestFirst.slice(0, THREAD_LABELS).join(' / '))}${more}`);
  }
  return [`- ${parts.join(' · ')}`, ...(rep ? [`  ${markdownLine(shortened(rep, REP_CHARS))}`] : [])];
}

function foldLine(folded: readonly WorkThread[]): string {
  const sources = foldBySource(folded);
  const named = sources
    .slice(0, FOLD_SOURCES)
    .map(({ source, n, sec }) => `${markdownText(source)} ${n} (${fmtSeconds(sec)})`);
  if (sources.length > FOLD_SOURCES) named.push(`+${sources.length - FOLD_SOURCES} more sources`);
  const total = fmtSeconds(sumOf(folded, ({ sec }) => sec));
  return `Not listed: ${total} across ${pluralize(folded.length, 'thread')}: ${named.join(' · ')}.`;
}
