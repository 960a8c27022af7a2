/** The parts of the Markdown export, each as a function that returns its lines. */
import {
  formatMinutesHM,
  markdownCell,
  markdownLine,
  markdownLink,
  markdownText,
  pluralize,
  rankedTotals,
  sumOf,
  withoutWww,
  type ZoneClock,
} from '@workmosaic/shared';
import type { ActivityItem } from '../../bridge/storeRows.ts';
import { stripInvisible, URL_CAP } from '../../stats/index.ts';
import { byText } from '../../utils/byText.ts';
import {
  type ExportBlock,
  type Extent,
  SLIVER_FOLD_SEC,
  type TimedTask,
  untrackedGaps,
} from './exportBlocks.ts';

const MAX_SUMMARY_ROWS = 12;
const SLIVER_TOP_TITLES = 4;
const UNTRACKED_LISTED = 3;

/** A piece of finished work, from the store or from a team member's day. */
export interface ExportedDoneEntry {
  kind: string;
  title: string;
  thread?: string | null;
  /** "HH:MM" */
  at?: string | null;
}

export interface EntryOptions {
  clock: ZoneClock;
  /** False for a day with a list of finished work, which already says what the descriptions would. */
  withDescription: boolean;
  surfaceLine?: ((activity: ActivityItem[]) => string) | null;
}

export function formatDuration(seconds: number): string {
  return seconds < 60 ? `${Math.max(1, Math.round(seconds))}s` : formatMinutesHM(seconds / 60);
}

export const totalActiveSec = (blocks: readonly TimedTask[]) => sumOf(blocks, (block) => block.activeSec);

export const latestEnd = (blocks: readonly Extent[]) =>
  blocks.reduce((latest, { end }) => Math.max(latest, end), Number.NEGATIVE_INFINITY);

function taskTotals(blocks: readonly TimedTask[]) {
  return rankedTotals(
    blocks,
    (block) => block.title,
    (block) => block.activeSec,
  );
}

export function summaryTable(blocks: readonly TimedTask[]): string[] {
  const totalSec = totalActiveSec(blocks);
  const row = (name: string, seconds: number) => {
    const share = totalSec > 0 ? Math.round((seconds / totalSec) * 100) : 0;
    return `| ${markdownCell(name)} | ${formatDuration(seconds)} | ${share}% |`;
  };
  const totals = taskTotals(blocks);
  const rows = totals.slice(0, MAX_SUMMARY_ROWS).map(([title, seconds]) => row(title, seconds));
  const rest = totals.slice(MAX_SUMMARY_ROWS);
  const restSec = sumOf(rest, ([, seconds]) => seconds);
  if (rest.length > 0) rows.push(row(`Other (${rest.length} tasks)`, restSec));
  return ['| Task | Time | Share |', '|---|---|---|', ...rows];
}

/** Null when there is no gap between the blocks. */
export function untrackedLine(blocks: readonly Extent[], clock: ZoneClock): string | null {
  const secondsOf = ({ start, end }: Extent) => (end - start) / 1000;
  const print = (gap: Extent) =>
    `${clock.time12(gap.start)} - ${clock.time12(gap.end)} (${formatDuration(secondsOf(gap))})`;
  const gaps = untrackedGaps(blocks).sort((a, b) => secondsOf(b) - secondsOf(a));
  if (gaps.length === 0) return null;
  if (gaps.length === 1) return `Untracked: ${print(gaps[0])}`;
  const longest = gaps.slice(0, UNTRACKED_LISTED).map(print).join(', ');
  const others = gaps.length > UNTRACKED_LISTED ? `, + ${gaps.length - UNTRACKED_LISTED} shorter` : '';
  const total = formatDuration(sumOf(gaps, secondsOf));
  return `Untracked: ${total} across ${gaps.length} gaps. Longest: ${longest}${others}`;
}

/** One list line for each entry, in the order in which the work was done. */
export function doneEntryLines(entries: readonly ExportedDoneEntry[]): string[] {
  return entries
    .toSorted((a, b) => byText(a.at ?? '', b.at ?? ''))
    .map(
      ({ kind, title, thread }) => `- ${markdownText(`${kind}: ${title}${thread ? ` (${thread})` : ''}`)}`,
    );
}

export function blockEntry(block: ExportBlock, { clock, withDescription, surfaceLine }: EntryOptions) {
  const until = block.inProgress ? 'now' : clock.time12(block.end);
  const length = `${formatDuration(block.activeSec)}${block.inProgress ? ', in progress' : ' active'}`;
  const lines = [
    '',
    `### ${clock.time12(block.start)} - ${until} · ${markdownText(block.title)} (${length})`,
  ];
  const description = block.description ?? (block.context && `Session context: ${block.context}`);
  if (withDescription && description) lines.push('', markdownLine(description));
  const surfaces = surfaceLine?.(block.activity);
  if (surfaces) lines.push('', markdownLine(surfaces));
  const links = linkLines(block.activity);
  if (links.length > 0) lines.push('', 'Links:', ...links);
  return lines;
}

export function scatteredEntry(blocks: readonly ExportBlock[], clock: ZoneClock): string[] {
  const when = `${clock.time12(blocks[0].start)} - ${clock.time12(latestEnd(blocks))}`;
  const totals = taskTotals(blocks);
  const named = totals
    .slice(0, SLIVER_TOP_TITLES)
    .map(([title, seconds]) => `${markdownText(title)} ${formatDuration(seconds)}`);
  if (totals.length > SLIVER_TOP_TITLES) named.push(`+${totals.length - SLIVER_TOP_TITLES} more`);
  return [
    '',
    `### ${when} · Scattered (${formatDuration(totalActiveSec(blocks))} active)`,
    '',
    `Quick switches: ${named.join(' · ')}`,
  ];
}

function linkLines(activity: readonly ActivityItem[]): string[] {
  const pages = activity.filter((item) => item?.url);
  const lines = pages
    .filter(({ seconds }) => seconds >= SLIVER_FOLD_SEC)
    .sort((a, b) => b.seconds - a.seconds)
    .map(linkLine);
  const brief = pages.length - lines.length;
  if (brief > 0) lines.push(`- ${lines.length > 0 ? '+' : ''}${pluralize(brief, 'brief visit')}`);
  return lines;
}

function linkLine({ url = '', title }: ActivityItem): string {
  const text = stripInvisible(title) || (URL.canParse(url) ? withoutWww(new URL(url).hostname) : url);
  // The store cuts long addresses, and a cut one leads nowhere.
  if (url.length >= URL_CAP) return `- ${markdownLine(text)}`;
  return `- ${markdownLink(text, url)}`;
}
