import {
  activeSecondsOf,
  type DayRange,
  highestBy,
  isTimeZone,
  markdownText,
  pluralize,
  sumOf,
} from '@workmosaic/shared';
import { type BlockFilter, buildRangeExport, doneEntryLines } from '../../../done/index.ts';
import { buildThreads, topByDay } from '../../../stats/index.ts';
import { blockFilter, surfaceLine } from '../blocks.ts';
import { answerForFittingDays } from '../fittingDays.ts';
import { fmtSeconds, paragraphs, tableLines, todayLine } from '../format.ts';
import { isOneDay, OVERVIEW_RANGE, rangeTitle, resolveRange, TIMELINE_RANGE } from '../range.ts';
import { allThreads, daysSection, THREADS_GLOSS, threadsBody, totalsOf, workedLine } from '../threadTexts.ts';
import type { ToolArguments } from '../toolReply.ts';
import { freshnessLine } from './members.ts';
import { teamMeta } from './teamFiles.ts';
import { type DoneByDay, readBlocks, type TeamCall, teamDone, teamTicketsSection } from './teamRows.ts';

const TEAM_THREAD_CAP = 10;
const TEAM_DONE_CAP = 40;
const WHAT_DONE_IS =
  'What each member finished or moved forward, from what they wrote, sent, edited, pushed and attended; written once their day is over.';

function labelOf({ members }: TeamCall, id: string): string {
  return `${members.nameFor(id)}${members.rosterRowOf(id) ? '' : ' (former member)'}`;
}

/** What one member did in a range. Keeps no more than the summary needs: a big team's month has 70,000 blocks. */
function summaryOf(call: TeamCall, id: string, range: DayRange) {
  const blocks = readBlocks(call, { ...range, memberId: id }).filter((row) => activeSecondsOf(row) > 0);
  const threads = buildThreads(blocks, { cap: TEAM_THREAD_CAP });
  const all = allThreads(threads);
  return {
    id,
    label: labelOf(call, id),
    totals: totalsOf(blocks),
    topThread: highestBy(all, ({ sec }) => sec)?.key ?? '-',
    topOfDays: [...new Set(topByDay(all).values())],
    threadsText: threadsBody(threads),
    linked: blocks.filter(({ item_ref }) => item_ref),
  };
}

export function teamSummary(call: TeamCall, args: ToolArguments): string {
  const range = resolveRange(args, call.today, OVERVIEW_RANGE);
  const people = [...call.members.blocksThrough.keys()]
    .map((id) => summaryOf(call, id, range))
    .filter(({ totals }) => totals.sec > 0);
  const heading = `# Team summary - ${rangeTitle(range)}`;
  if (people.length === 0)
    return paragraphs(heading, 'No tracked team activity in this range.', todayLine(call));

  const ranked = people.toSorted((a, b) => b.totals.sec - a.totals.sec);
  const totals = people.map((person) => person.totals);
  const totalSec = sumOf(totals, ({ sec }) => sec);
  const memberRows = ranked.map(({ label, totals: { sec, days }, topThread }) => [
    label,
    fmtSeconds(sec),
    `${Math.round((sec * 100) / totalSec)}%`,
    days.size,
    topThread,
  ]);
  const context = teamMeta(call.db, 'context');
  const worked = workedLine(totals, pluralize(people.length, 'member'), call.tz);
  const body = paragraphs(
    heading,
    [worked, `Worked is summed across members. ${THREADS_GLOSS}`],
    context && paragraphs('## Team context', context),
    '## Members',
    tableLines(['Member', 'Active', 'Share', 'Days', 'Top thread'], memberRows),
    doneSection(
      call,
      range,
      ranked.map(({ id }) => id),
    ),
    '## Threads',
    ...ranked.map(({ label, threadsText }) => paragraphs(`**${markdownText(label)}**`, threadsText)),
    daysSection(
      totals,
      people.flatMap(({ topOfDays }) => topOfDays),
    ),
    freshnessLine(call.members, range.toDate, call),
  );
  const linked = people.flatMap((person) => person.linked);
  const tickets = teamTicketsSection(call, linked, range);
  return paragraphs(tickets ? `${body}\n${tickets}` : body, todayLine(call));
}

function doneSection(call: TeamCall, range: DayRange, memberOrder: readonly string[]): string {
  const done = teamDone(call.db, range);
  const ofMembers = [...new Set([...memberOrder, ...done.keys()])].flatMap((id) => {
    const days = done.get(id);
    return days ? paragraphs(`**${markdownText(labelOf(call, id))}**`, doneLines(days, range)) : [];
  });
  return done.size > 0 ? paragraphs('## Done', WHAT_DONE_IS, ...ofMembers) : '';
}

function doneLines(days: DoneByDay, range: DayRange): string[] {
  const lines = [...days].flatMap(([day, entries]) =>
    doneEntryLines(entries).map((line) => (isOneDay(range) ? line : `- ${day} ${line.slice(2)}`)),
  );
  const cut = lines.length - TEAM_DONE_CAP;
  return cut > 0 ? [`${cut} earlier entries are in person_timeline.`, ...lines.slice(cut)] : lines;
}

export function personTimeline(call: TeamCall, args: ToolArguments): string {
  const range = resolveRange(args, call.today, TIMELINE_RANGE);
  const memberId = call.members.resolveMember(args.member);
  const filter = blockFilter(args.filter);
  return answerForFittingDays(range, (days) => timelineOf(call, memberId, days, filter));
}

/** The zone in which the member was on a day: that of the day's blocks, or else of the last ones before it. */
function zoneOn({ days, tz }: TeamCall, memberId: string, day: string): string {
  const known = days.list({ memberId });
  const nearest = known.findLast(({ local_date }) => local_date <= day) ?? known[0];
  const zone = nearest && days.read(nearest)[0]?.tz;
  return isTimeZone(zone) ? zone : tz;
}

function timelineOf(call: TeamCall, memberId: string, range: DayRange, filter: BlockFilter | null): string {
  const scope = { ...range, memberId };
  const rows = readBlocks(call, scope);
  const tz = zoneOn(call, memberId, range.toDate);
  const zones = new Map(rows.map((row) => [row.local_date, row.tz]));
  const tzOfDay = (day: string) => {
    const zone = zones.get(day);
    return isTimeZone(zone) ? zone : tz;
  };
  const others = [...zones.keys()].some((day) => tzOfDay(day ?? '') !== tz);
  const name = markdownText(call.members.nameFor(memberId));
  const body = buildRangeExport({
    ...range,
    rows,
    tz,
    tzOfDay,
    now: () => call.nowMs,
    filter,
    surfaceLine: (activity) => surfaceLine(activity, filter),
    done: teamDone(call.db, scope).get(memberId),
  });
  const tickets = teamTicketsSection({ ...call, tz }, rows, scope);
  return `Member: ${name}\nTimes in ${tz}, ${name}'s timezone${others ? ', but for days that name another' : ''}.\n\n${body}\n${tickets}${todayLine(call)}`;
}
