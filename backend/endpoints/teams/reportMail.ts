import { daysLabel, escapeHtml, formatDayWithoutYear, isWebAddress, windowLabel } from '@workmosaic/shared';
import { z } from 'zod';

const Entry = z.object({
  date: z.iso.date(),
  thread: z.string(),
  kind: z.enum(['done', 'progress']),
  title: z.string(),
  link: z.string().optional(),
});

const Member = z.object({
  user_id: z.string(),
  entries: z.array(Entry),
  covered_through: z.iso.date().nullable(),
  pending_from: z.iso.date().nullable(),
  active: z.boolean(),
});

export const ReportInputs = z.object({
  period_start: z.iso.datetime(),
  period_end: z.iso.datetime(),
  period_days: z.object({ from: z.iso.date(), to: z.iso.date() }).optional(),
  team_name: z.string(),
  logo_url: z.string().nullable(),
  organization_name: z.string(),
  lead_name: z.string(),
  members: z.array(Member),
  excluded_user_ids: z.array(z.string()),
});

export type NamedMember = z.infer<typeof Member> & { name: string };
type Entry = z.infer<typeof Entry>;

interface Section {
  name: string;
  threads: [thread: string, entries: Entry[]][];
  remarks: string[];
}

/** A member's part of the report. An entry of several days is listed once, as it was on the last of them. */
function sectionOf({ name, entries, pending_from, active }: NamedMember): Section {
  const latest = [...new Map(entries.map((entry) => [`${entry.thread}\n${entry.title}`, entry])).values()];
  const threads = [...new Set(latest.map(({ thread }) => thread))].sort((a, b) => Number(!a) - Number(!b));
  const nothing = active
    ? 'Worked, with nothing finished to report yet.'
    : 'Nothing to report for this period.';
  return {
    name,
    threads: threads.map((thread) => [
      thread || 'Other work',
      latest.filter((entry) => entry.thread === thread),
    ]),
    remarks: [
      ...(latest.length === 0 && (active || !pending_from) ? [nothing] : []),
      ...(pending_from
        ? [`Work from ${formatDayWithoutYear(pending_from)} on follows in a later report.`]
        : []),
    ],
  };
}

const lineOf = ({ kind, title }: Entry) => (kind === 'progress' ? `${title} (in progress)` : title);
const linkOf = ({ link }: Entry) => (isWebAddress(link) ? link : null);

function sectionText({ name, threads, remarks }: Section): string {
  const lines = threads.flatMap(([thread, entries]) => [
    `${thread}:`,
    ...entries.map((entry) => `- ${lineOf(entry)} ${linkOf(entry) ?? ''}`.trimEnd()),
  ]);
  return [name, ...lines, ...remarks].join('\n');
}

function sectionHtml({ name, threads, remarks }: Section): string {
  const item = (entry: Entry) => {
    const [line, link] = [escapeHtml(lineOf(entry)), linkOf(entry)];
    return `<li>${link ? `<a href="${escapeHtml(link)}" style="color:#b9450a">${line}</a>` : line}</li>`;
  };
  const lists = threads.map(
    ([thread, entries]) =>
      `<div style="margin-top:8px;font-weight:600">${escapeHtml(thread)}</div><ul style="margin:2px 0 0;padding-left:20px">${entries.map(item).join('')}</ul>`,
  );
  const notes = remarks.map(
    (remark) => `<div style="margin-top:8px;color:#5b5953">${escapeHtml(remark)}</div>`,
  );
  return `<div style="margin-top:20px;padding-top:16px;border-top:1px solid #e6e4e0"><div style="font-size:16px;font-weight:600">${escapeHtml(name)}</div>${[...lists, ...notes].join('')}</div>`;
}

/** The hosted service has a language model write this. Here each member's entries stand under their threads. */
export function writeReport(
  { name, tz }: { name: string; tz: string },
  inputs: Omit<z.infer<typeof ReportInputs>, 'members'>,
  members: readonly NamedMember[],
) {
  const { period_days: days, team_name, organization_name, lead_name, logo_url } = inputs;
  const window = { startMs: Date.parse(inputs.period_start), endMs: Date.parse(inputs.period_end) };
  const period = days ? daysLabel(days.from, days.to) : windowLabel(window, tz);
  const title = name || 'Report';
  const sections = members.map(sectionOf);
  const sender = [lead_name, organization_name].filter(Boolean).join(', ') || team_name;
  const [heading, footer] = [`${team_name} · ${period}`, `Sent by ${sender} with Workmosaic.`];
  const logo = isWebAddress(logo_url)
    ? `<img src="${escapeHtml(logo_url)}" alt="" style="display:block;height:36px;margin-bottom:12px">`
    : '';
  return {
    subject: `${title}: ${period}`,
    text: [heading, ...sections.map(sectionText), footer].join('\n\n'),
    html: `<div style="max-width:560px;margin:8px auto;padding:24px;border-radius:8px;background:#fff;color:#1f1e1c;font:14px/22px system-ui,sans-serif;overflow-wrap:anywhere">${logo}<div style="font-size:20px;line-height:28px;font-weight:600">${escapeHtml(title)}</div><div style="color:#5b5953">${escapeHtml(heading)}</div>${sections.map(sectionHtml).join('')}<div style="margin-top:24px;font-size:12px;color:#5b5953">${escapeHtml(footer)}</div></div>`,
  };
}
