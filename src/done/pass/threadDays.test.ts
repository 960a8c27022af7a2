import { expect, it } from 'vitest';
import type { Span } from '../../stats/index.ts';
import { aRow, at } from '../../stats/testing/aTimeline.ts';
import type { DeltaRow } from '../../taskInference/index.ts';
import { aSpan, typed } from '../testing/evidence.ts';
import { buildThreadDays, type DayInputs, renderThreadDay } from './threadDays.ts';
import { validateEntries } from './validateEntries.ts';

function build(spans: Span[], rows: DeltaRow[], more: Partial<DayInputs> = {}) {
  const threadOf = new Map(spans.map(({ span_id }) => [span_id, 'work']));
  const nothing = { blocks: [], prompts: [], pushRows: [], selfNames: [] };
  return buildThreadDays({ day: '2026-03-10', tz: 'UTC', spans, rows, threadOf, ...nothing, ...more });
}

const itemsOf = async (spans: Span[], rows: DeltaRow[]) =>
  (await build(spans, rows)).threadDays.flatMap(({ evidence }) =>
    [...evidence.values()].map(({ text }) => text),
  );

const slack = aSpan('slack', 'Slack', '09:00', '09:30');
const page = aSpan('page', 'https://www.example.com/a', '10:00', '10:30', { surface_title: 'Order\n 7' });
const notes = aSpan('notes', 'Obsidian', '11:00', '11:30');
const shared = aSpan('shared', 'Notion', '12:00', '12:30');
const click = (time: string, target: string, more = {}) =>
  typed(page, time, '', { kind: 'click', target, text: undefined, ...more });
const said = (time: string, text: string) => typed(page, time, text, { kind: 'confirm', click_ts: at(time) });
const shown = (time: string, text: string) => typed(page, time, text, { author: null });
const view = (time: string, text: string) => typed(notes, time, text, { kind: 'snapshot', author: null });
const appended = (time: string, text: string) => typed(notes, time, text, { author: null });
const onPage = (name: string, time: string, text: string, kind: DeltaRow['kind'] = 'delta') =>
  typed(shared, time, text, { kind, author: null, read_identity: `app:Notion#file:${name}` });

it('words a thread as one text, in the zone, with the pushes only where an agent was asked', async () => {
  const claude = aSpan('claude', 'Claude', '09:40', '09:50');
  const meet = aSpan('meet', 'https://meet.google.com/abc-defg-hij', '12:00', '12:25', {
    call_key: 'call',
    surface_title: 'Meet - Review',
  });
  const block = { session_id: 'work', evidence: 'Orders of\nMarch' };
  const push = {
    repo: 'github/acme/shop',
    head: 'abc',
    commits: '[{"subject":"token=quokka7"},{"subject":"A"}]',
  };
  const { threadDays, pushes } = await build(
    [slack, claude, page, meet],
    [
      typed(slack, '09:05', 'Ada: On it', { author: 'Ada:' }),
      typed(slack, '09:06', 'Bo: Thanks', { author: 'Bo:' }),
      typed(claude, '09:41', 'Fix the total'),
      click('10:01', 'Approve'),
      said('10:01', 'Approved'),
    ],
    {
      tz: 'Pacific/Auckland',
      selfNames: ['Ada'],
      blocks: [aRow('Chat', '09:00', 10, block), aRow('Orders', '10:00', 30, { ...block, surfaces: [] })],
      pushRows: [
        { ...push, ref: 'token=quokka7', pushed_at: at('09:55') },
        { ...push, ref: 'main', pushed_at: at('10:55') },
      ],
    },
  );
  const { text, evidence } = renderThreadDay(threadDays[0], pushes);
  expect(text).toBe(`Thread: Orders
Day: Tuesday, March 10, 2026
The user's names: Ada

Time blocks:
- 22:00-22:10 (10m) Chat | app:Chat | Orders of March
- 23:00-23:30 (30m) Orders

What the user did, in time order:
[L1] 22:05 Slack | you wrote: On it
[L2] 22:06 | reply: Bo: Thanks
[L3] 22:41 Claude | you wrote: Fix the total
[C1] 23:01 example.com, "Order 7" | you clicked "Approve"; the page said: "Approved"
[M1] 01:00 meet.google.com, "Meet - Review" | you were in a meeting on Google Meet, 25 min, until 01:25

Pushes on this day, from all threads:
[P1] 22:55 acme/shop (‹redacted›, main): "‹redacted›"; "A"`);
  expect(evidence.get('P1')).toMatchObject({
    repo: 'acme/shop',
    url: 'https://github.com/acme/shop/commit/abc',
  });
  expect(evidence.get('C1')).toMatchObject({ kind: 'click', surface_identity: page.surface_identity });
  expect(renderThreadDay({ ...threadDays[0], mayHavePushes: false }, pushes).text).toBe(threadDays[0].body);
});

it.each<[string, DeltaRow[], string[]]>([
  ['replies alone', [typed(slack, '09:05', 'Hello', { author: 'Bo:' })], []],
  ['a click that commits nothing', [click('10:01', 'Address'), said('10:01', 'Opened')], []],
  ['a Save without a sign', [click('10:01', 'Save')], []],
  [
    'a Send that leaves the page',
    [
      click('10:01', 'Send'),
      { ...said('10:01', 'Message sent'), surface_identity: 'https://www.example.com/' },
    ],
    ['you clicked "Send"; the page said: "Message sent"'],
  ],
  [
    'a Send and what then showed',
    [
      click('10:01', 'Send (⌘↩)'),
      shown('10:01:01', 'Hi Bo'),
      shown('10:01:02', 'Hi'),
      shown('10:01:05', 'Late'),
    ],
    ['you clicked "Send (⌘↩)"; then the page showed: "Hi Bo"'],
  ],
  [
    'a Send with its own line',
    [click('10:01', 'Send'), shown('10:01:01', 'Hi Bo'), typed(page, '10:01:09', 'Hi')],
    ['you clicked "Send"', 'you wrote: Hi'],
  ],
  [
    'a click that changed its tab’s address',
    [click('10:30:50', 'Send', { surface_identity: 'https://example.com/sent' })],
    ['you clicked "Send"'],
  ],
  ['opening notes', [view('11:01', 'a\nb'), view('11:02', 'x\ny\na')], []],
  [
    'a line typed further',
    [view('11:01', 'a\nb'), appended('11:02', 'Pl'), appended('11:03', 'Plan')],
    ['you wrote in a note: Plan'],
  ],
  [
    'a return to a note after an empty view',
    [view('11:01', 'a\nb'), view('11:02', ' \n'), view('11:03', 'a\nb\nc')],
    ['you wrote in a note: c'],
  ],
  [
    'a page that the person writes with others, and no other',
    [
      onPage('Postmortem', '12:01', 'What happened\nThe out', 'snapshot'),
      onPage('Postmortem', '12:03', 'The outage began at nine'),
      onPage('Postmortem', '12:03', 'Then'),
      onPage('Postmortem', '12:05', 'Then we switched over'),
      onPage('Postmortem', '12:07', 'Nobody lost data'),
      onPage('Holidays', '12:11', 'Who is away', 'snapshot'),
      onPage('Holidays', '12:13', 'Bo is away in May'),
    ],
    ['The outage began at nine', 'Then we switched over', 'Nobody lost data'].map(
      (line) => `you wrote in a note: ${line}`,
    ),
  ],
  [
    'a long reply, with no character halved',
    [typed(slack, '09:05', 'Hi'), typed(slack, '09:06', `x${'😀'.repeat(400)}y`, { author: 'Bo:' })],
    ['you wrote: Hi', `reply: x${'😀'.repeat(174)} … ${'😀'.repeat(174)}y`],
  ],
])('tells of %s', async (_case, rows, texts) => {
  expect(await itemsOf([slack, page, notes, shared], rows)).toEqual(texts);
});

it('tells of no meeting that has no name', async () => {
  const room = { call_key: 'call', surface_title: 'Meet - abc-defg-hij' };
  expect(
    await itemsOf([aSpan('meet', 'https://meet.google.com/abc-defg-hij', '12:00', '12:25', room)], []),
  ).toEqual([]);
});

it('keeps of an answer the whole entries, with the ids that were sent', () => {
  const citing = (...evidence: unknown[]) => ({ kind: 'done', title: ' A\n title ', evidence });
  const malformed = [
    null,
    'text',
    { ...citing('L1'), kind: 3 },
    { ...citing('L1'), title: ' ' },
    { kind: 'done' },
  ];
  const { kept, dropped } = validateEntries(
    [citing(' L3', 'L1 – 9', 7, 'P1'), citing('L3-L1', 'L1-L900', 'L1-C2'), ...malformed],
    new Set(['L1', 'L2', 'L3']),
  );
  expect(kept).toEqual([{ kind: 'done', title: 'A title', evidence: ['L3', 'L1', 'L2'] }]);
  expect(dropped).toHaveLength(6);
});

it('keeps an entry once that an answer repeats', () => {
  const entry = { kind: 'done', title: 'Sent the plan', evidence: ['L1', 'L2'] };
  const progress = { ...entry, kind: 'progress' };
  const again = { kind: ' DONE', title: 'Sent  the plan', evidence: ['L2-L2', 'L1'] };
  const { kept } = validateEntries([entry, again, progress], new Set(['L1', 'L2']));
  expect(kept).toEqual([entry, progress]);
});
