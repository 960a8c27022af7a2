import {
  clockOfZone,
  dayKeyInZone,
  escapeHtml,
  formatClock,
  formatDayWithoutYear,
  formatMinutesHM,
  groupBy,
  pluralize,
  rankedTotals,
  sumOf,
} from '@workmosaic/shared';
import { z } from 'zod';

const LISTED_TASKS = 6;
const FOOTER = 'You can turn this email off, or change its time, in Workmosaic’s settings.';

const instant = z.number().min(0).max(8e15);
const Entry = z.object({
  kind: z.string(),
  title: z.string(),
  at: z.string().regex(/^(\d\d:\d\d)?$/),
  link: z
    .url({ protocol: /^https$/ })
    .nullable()
    .catch(null),
});
const Thread = z.object({ label: z.string(), minutes: z.number().nullable(), entries: z.array(Entry) });

export const Recap = z.object({
  local_date: z.iso.date(),
  tz: z.string().min(1).refine(isZone, 'is no time zone'),
  send_time: z.iso.time({ precision: -1 }),
  blocks: z
    .array(z.object({ title: z.string(), start_ms: instant, end_ms: instant, active_minutes: z.number() }))
    .min(1),
  recap: z.object({ threads: z.array(Thread) }).nullable(),
});
export type Recap = z.infer<typeof Recap>;
type Entry = z.infer<typeof Entry>;
type Thread = z.infer<typeof Thread>;

function isZone(timeZone: string): boolean {
  try {
    return Boolean(new Intl.DateTimeFormat('en', { timeZone }));
  } catch {
    return false;
  }
}

/** The morning's mail about a day: how long it was, what got done, and where the time went. */
export function recapMail({ local_date, tz, blocks, recap }: Recap) {
  const { time12 } = clockOfZone(tz);
  const active = formatMinutesHM(sumOf(blocks, (block) => block.active_minutes));
  const from = time12(Math.min(...blocks.map((block) => block.start_ms)));
  const until = time12(Math.max(...blocks.map((block) => block.end_ms)));
  // The clock showed other times where the day was spent in another time zone.
  const isFromHere = blocks.every((block) => dayKeyInZone(block.start_ms, tz) === local_date);
  const between = isFromHere ? ` between ${from} and ${until}` : '';
  const totals = rankedTotals(
    blocks,
    (block) => block.title,
    (block) => block.active_minutes,
  );
  const threads = byTask(recap?.threads ?? [], new Map(totals));
  const opening = `You were active for ${active}${between}, on ${pluralize(totals.length, 'task')}.`;
  const rest = totals.splice(LISTED_TASKS);
  if (rest.length > 0)
    totals.push([pluralize(rest.length, 'other task'), sumOf(rest, ([, minutes]) => minutes)]);
  const finished = threads.flatMap(({ entries }) => entries).filter(({ kind }) => kind === 'done').length;

  const text = [
    opening,
    ...(threads.length > 0 ? ['What got done', ...threads.map(threadText)] : []),
    ['Where the time went', ...totals.map(([task, minutes]) => `${task}: ${formatMinutesHM(minutes)}`)].join(
      '\n',
    ),
    FOOTER,
  ].join('\n\n');
  const html = [
    `<p style="margin-top:12px;color:var(--text)">${opening}</p>`,
    threads.length > 0 ? heading('What got done') + threads.map(threadHtml).join('') : '',
    heading('Where the time went'),
    ...totals.map(([task, minutes]) => barHtml(task, minutes, Math.max(...totals.map(([, each]) => each)))),
    `<small style="display:block;margin-top:20px">${FOOTER}</small>`,
  ].join('');
  const done = finished > 0 ? `, ${pluralize(finished, 'thing')} done` : '';
  return { subject: `Your ${formatDayWithoutYear(local_date)}: ${active}${done}`, text, html };
}

/** Puts the threads of a task under one heading, with the same time as in the list of tasks at the end of the mail. */
function byTask(threads: readonly Thread[], minutesOf: ReadonlyMap<string, number>): Thread[] {
  return [...groupBy(threads, ({ label }) => label)].map(([label, own]) => ({
    label,
    minutes: minutesOf.get(label) ?? sumOf(own, ({ minutes }) => minutes ?? 0),
    entries: own.flatMap(({ entries }) => entries),
  }));
}

const timeOf = ({ at }: Entry) => at && formatClock(Number(at.slice(0, 2)), Number(at.slice(3)));
const markOf = ({ kind }: Entry) => (kind === 'done' ? '✓' : '→');
const lengthOf = ({ minutes }: Thread) => (minutes ? ` · ${formatMinutesHM(minutes)}` : '');

function threadText(thread: Thread): string {
  const lines = thread.entries.map((entry) =>
    [markOf(entry), entry.title, entry.at && `(${timeOf(entry)})`, entry.link].filter(Boolean).join(' '),
  );
  return [`${thread.label}${lengthOf(thread)}`, ...lines].join('\n');
}

function heading(text: string): string {
  return `<h3 style="margin:20px 0 8px;font-size:13px;font-weight:600;padding-bottom:4px;border-bottom:1px solid var(--line)">${text}</h3>`;
}

function threadHtml(thread: Thread): string {
  const rows = thread.entries.map((entry) => {
    const title = escapeHtml(entry.title);
    return `<div style="display:flex;gap:8px">
      <span role="img" aria-label="${entry.kind === 'done' ? 'Done' : 'In progress'}" style="width:12px;color:var(--accent)">${markOf(entry)}</span>
      <span style="flex:1">${entry.link ? `<a href="${escapeHtml(entry.link)}" rel="noreferrer">${title}</a>` : title}</span>
      <small style="white-space:nowrap">${timeOf(entry)}</small></div>`;
  });
  return `<div style="margin-bottom:10px"><small>${escapeHtml(thread.label)}${lengthOf(thread)}</small>${rows.join('')}</div>`;
}

function barHtml(task: string, minutes: number, longest: number): string {
  const width = Math.max(1, Math.round((minutes / (longest || 1)) * 100));
  return `<div style="display:grid;grid-template-columns:200px 1fr 52px;gap:8px;align-items:center;margin-bottom:4px">
    <span style="overflow:hidden;text-overflow:ellipsis;white-space:nowrap">${escapeHtml(task)}</span>
    <span style="width:${width}%;height:6px;border-radius:3px;background:var(--accent)"></span>
    <small style="text-align:right">${formatMinutesHM(minutes)}</small></div>`;
}
