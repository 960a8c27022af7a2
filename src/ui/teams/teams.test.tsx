import { render } from '@testing-library/react';
import type { DayRange } from '@workmosaic/shared';
import { expect, it, vi } from 'vitest';
import { Button } from '../kit/index.ts';
import { withStandIn } from '../testing/testPage.tsx';
import { mergeTimelineBlocks } from '../timeline/index.ts';
import {
  AI_KEY_PATTERN,
  aiKeyTestFailures,
  extractEmails,
  initialsOf,
  memberMinutesAndTasks,
  memberPresence,
  memberViewRange,
  mergedWorkMinutes,
  nameHue,
  newReportDefinition,
  readLastSevenDays,
  reportErrorMessage,
  reportRecipientsLabel,
  reportScheduleLabel,
  scrollToTeamSection,
  TEAM_SECTION_IDS,
  type TeamBlock,
  teamBlocksToTaskEvents,
  teamErrorMessage,
  totalActiveMinutes,
  withCadence,
} from './index.ts';

it("takes each member's last seven days, also where it is tomorrow already, or still yesterday", async () => {
  vi.stubEnv('TZ', 'Europe/Berlin');
  vi.useFakeTimers({ now: new Date('2026-03-10T10:30:00Z') });
  const dates = Array.from({ length: 10 }, (_, index) => `2026-03-${String(index + 3).padStart(2, '0')}`);
  const blocks = ['Pacific/Kiritimati', 'Europe/Berlin', 'Pacific/Pago_Pago', null].flatMap((tz) =>
    dates.map((local_date) => ({ tz, local_date })),
  );
  withStandIn({
    'teams:getTeamRange': ({ fromDate, toDate }: DayRange) => ({
      success: true,
      blocks: blocks.filter(({ local_date }) => local_date >= fromDate && local_date <= toDate),
    }),
  });
  const answer = await readLastSevenDays('platform');
  vi.unstubAllEnvs();
  if (!answer?.success) throw new Error('no answer');
  expect(answer.days.map((day) => day.map(({ local_date }) => local_date.slice(-2)).join(' '))).toEqual([
    '05 04 03 04',
    '06 05 04 05',
    '07 06 05 06',
    '08 07 06 07',
    '09 08 07 08',
    '10 09 08 09',
    '11 10 09 10',
  ]);
});

it('words the errors of teams and reports', () => {
  expect(['keychain_unavailable', 'odd_code', undefined].map(teamErrorMessage)).toEqual([
    expect.stringContaining('system keychain'),
    'Something went wrong. (odd_code)',
    'Something went wrong. (unknown)',
  ]);
});

it.each([
  ['sendgrid_429', 'The email could not be sent. Try again.'],
  ['not_team_editor', 'Only the team owner or a manager can change reports.'],
  ['invalid_kind', 'The report could not be prepared. Try again.'],
  ['odd_code', 'Something went wrong. (odd_code)'],
  [undefined, 'Something went wrong. (unknown)'],
  ['Odd-code', 'Something went wrong. Try again.'],
  ['x'.repeat(41), 'Something went wrong. Try again.'],
])('words the report error %s', (code, text) => expect(reportErrorMessage(code)).toBe(text));

it.each([
  { from: 'daily', weekdays: [1, 3, 5], to: 'weekly', remembered: [], days: [5] },
  { from: 'daily', weekdays: [1, 2], to: 'weekly', remembered: [], days: [1] },
  { from: 'daily', weekdays: [], to: 'weekly', remembered: [], days: [5] },
  { from: 'weekly', weekdays: [2], to: 'daily', remembered: [], days: [1, 2, 3, 4, 5] },
  { from: 'weekly', weekdays: [2], to: 'daily', remembered: [1, 2], days: [1, 2] },
  { from: 'daily', weekdays: [2], to: 'daily', remembered: [4], days: [2] },
] as const)('$from on $weekdays becomes $to on $days', ({ from, weekdays, to, remembered, days }) => {
  const report = { ...newReportDefinition(), cadence: from, weekdays: [...weekdays] };
  expect(withCadence(report, to, remembered)).toEqual({ ...report, cadence: to, weekdays: days });
});

it('finds the addresses in what people paste', () => {
  const pasted = `Ada <Ada@Example.com>, grace@example.com;"Alan" <alan@example.com>
    ADA@example.com @nobody nobody@ nobody`;
  expect(extractEmails(pasted)).toEqual(['ada@example.com', 'grace@example.com', 'alan@example.com']);
  expect(['a', 'b', 'c'].map((_, index, all) => reportRecipientsLabel(all.slice(0, index + 1)))).toEqual([
    'a',
    'a and b',
    'a and 2 more',
  ]);
});

it('shows a person without a picture', () => {
  expect(['Ada King Lovelace', 'ada', 'A', '李 小龙', '***'].map(initialsOf)).toEqual([
    'AL',
    'AD',
    'A',
    '李小',
    '?',
  ]);
  expect([nameHue(''), nameHue('ab')]).toEqual([0, (97 * 31 + 98) % 360]);
});

it.each([
  { member: { online: true }, tone: 'gray', text: /^Waiting/ },
  {
    member: {
      last_alive_at: '2026-03-04T12:00:00Z',
      online: true,
      issues: [
        { kind: 'browser', label: 'no extension' },
        { kind: 'quit', label: 'app was quit' },
      ],
    },
    tone: 'amber',
    text: /^App was quit$/,
  },
  {
    member: {
      last_alive_at: '2026-03-04T12:00:00Z',
      online: true,
      issues: [{ kind: 'browser', label: 'no extension' }],
    },
    tone: 'green',
    text: /^Sharing$/,
  },
  { member: { last_alive_at: '2026-03-04T12:00:00Z' }, tone: 'gray', text: /^Offline since / },
])('tells how a member stands: $text', ({ member, tone, text }) => {
  expect(memberPresence(member)).toEqual({ tone, text: expect.stringMatching(text) });
});

it('sums up members’ days and draws them like one’s own', () => {
  const aBlock = (member: string, active_seconds: number | undefined, active_minutes: number): TeamBlock => ({
    id: '1',
    member_user_id: member,
    local_date: '2026-03-04',
    start_ms: Date.parse('2026-03-04T09:00:00Z'),
    end_ms: Date.parse('2026-03-04T09:40:00Z'),
    title: 'Plan',
    active_minutes,
    active_seconds,
  });
  const blocks = [aBlock('ada', 89, 1), aBlock('ada', undefined, 30), aBlock('grace', 0, 5)];
  expect(totalActiveMinutes(blocks)).toBe(31);
  expect([...memberMinutesAndTasks(blocks)]).toEqual([['ada', { minutes: 31, tasks: 1 }]]);
  expect(mergeTimelineBlocks(teamBlocksToTaskEvents([blocks[1]]))).toMatchObject([
    { key: '2026-03-04:1', title: 'Plan', span_minutes: 40, dominant_minutes: 30, is_settling: false },
  ]);
});

it('reads three weeks around a day', () => {
  const range = { fromDate: '2026-02-22', toDate: '2026-03-14' };
  expect([memberViewRange('2026-03-01'), memberViewRange('2026-03-07')]).toEqual([range, range]);
});

it('names the models that a key can’t use', () => {
  const results = [
    { model: 'openai/gpt-5', ok: false, code: 'out_of_credit' },
    { model: 'openai/gpt-5-mini', ok: true },
    { model: 'other', ok: false },
  ];
  expect(aiKeyTestFailures(results)).toEqual([
    'gpt-5: The account is out of credit.',
    'other: The provider refused the request.',
  ]);
});

it('accepts what can be a key', () => {
  const keys = ['x'.repeat(20), 'x'.repeat(512), 'x'.repeat(19), 'x'.repeat(513), `${'x'.repeat(20)} x`];
  expect(keys.map((key) => AI_KEY_PATTERN.test(key))).toEqual([true, true, false, false, false]);
});

it('leads to a section’s first thing to do', () => {
  const { getByText } = render(
    <div id={TEAM_SECTION_IDS.header}>
      <Button>Later</Button>
      <Button look="primary">Invite</Button>
    </div>,
  );
  scrollToTeamSection(TEAM_SECTION_IDS.header);
  expect(document.activeElement).toBe(getByText('Invite'));
  scrollToTeamSection('nowhere');
});

it('counts as worked what lies within ten minutes, once for each member', () => {
  const block = (member_user_id: string, start_ms: number, end_ms: number, active_seconds = 60) =>
    ({ member_user_id, start_ms, end_ms, active_seconds, active_minutes: 5 }) as TeamBlock;
  const own = [block('a', 1_200_000, 1_800_000), block('a', 0, 600_000), block('a', 60_000, 120_000)];
  const others = [
    block('a', 2_400_001, 2_460_001),
    block('a', 2_500_000, 9_000_000, 0),
    block('b', 0, 600_000),
  ];
  expect(mergedWorkMinutes([...own, ...others])).toBe(41);
});

it.each([
  ['weekly', [5], 'Weekly, Fridays at 6:00 PM'],
  ['daily', [5, 4, 3, 2, 1], 'Weekdays at 6:00 PM'],
  ['daily', [6, 0, 0], 'Sun, Sat at 6:00 PM'],
  ['daily', [], 'No send days'],
] as const)('words a %s report on %j', (cadence, weekdays, label) => {
  expect(reportScheduleLabel({ cadence, weekdays: [...weekdays], send_time: '18:00' })).toBe(label);
});
