import { type DayRange, markdownLink, markdownText } from '@workmosaic/shared';
import { formatDayHeading, formatMinuteOfDay, formatMonthDay, noonOfDate } from '../time/index.ts';
import { type DoneRow, type DoneRows, groupDoneEntries } from './entries.ts';
import { DONE_KIND_SUMMARIES } from './kinds.ts';
import type { DonePlace } from './places.ts';

/** Mar 1 to 7, 2026, with month and year repeated where they differ. */
export function formatWeekRange(fromDate: string, toDate: string): string {
  const to = noonOfDate(toDate);
  const isOneMonth = fromDate.slice(0, 7) === toDate.slice(0, 7);
  const end = isOneMonth ? to.getDate() : formatMonthDay(to, to);
  return `${formatMonthDay(noonOfDate(fromDate), to)} to ${end}, ${to.getFullYear()}`;
}

export function placeMarkdown({ label, open }: DonePlace): string {
  const text = label.replace(/[[\]]/g, '');
  return open && 'url' in open ? markdownLink(text, open.url) : markdownText(text);
}

function rowMarkdown(row: DoneRow): string {
  const day = noonOfDate(row.day);
  const when = [formatDayHeading(day, day), formatMinuteOfDay(row.minutes)].filter(Boolean);
  const state = row.kind === 'progress' ? 'In progress: ' : '';
  const places = row.places.length > 0 ? ` - ${row.places.map(placeMarkdown).join('; ')}` : '';
  return `- ${when.join(', ')} - ${state}${markdownText(`${row.title} (${row.thread})`)}${places}`;
}

/** A week's finished work as Markdown, to be read by a person or an assistant. */
export function weekDoneMarkdown(
  { rows, pending }: DoneRows,
  { fromDate, toDate, timezone }: DayRange & { timezone: string },
): string {
  const groups = groupDoneEntries(rows.filter(({ day }) => day >= fromDate && day <= toDate));
  const summary = groups.map(({ key, entries }) => DONE_KIND_SUMMARIES[key](entries.length)).join(', ');
  const remarks = [
    groups.length > 0 && `This week: ${summary}.`,
    pending.length > 0 &&
      `Not ready yet: ${pending.map((day) => formatDayHeading(noonOfDate(day))).join('; ')}.`,
  ];
  return [
    `# Tasks - week of ${formatWeekRange(fromDate, toDate)}`,
    '',
    `What got finished or moved forward this week, from what was written, sent, edited, pushed and attended. Each day is written once it is over. Times are local (${timezone}).`,
    '',
    remarks.filter(Boolean).join(' ') || 'No finished work recorded this week.',
    ...groups.flatMap(({ label, entries }) => ['', `## ${label}`, ...entries.map(rowMarkdown)]),
    '',
  ].join('\n');
}
