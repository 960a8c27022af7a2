import { windowLabel } from '@workmosaic/shared';
import { describe, expect, it } from 'vitest';
import type { MemberRecord } from '../../bridge/channels/teams.ts';
import type { MemberDay, NewestDay } from '../store/teamStore.ts';
import { assembleReportInputs } from './reportInputs.ts';
import {
  dueWindows,
  nextDueMs,
  previewWindow,
  type ReportWindow,
  type Scheduled,
  wallToMs,
} from './reportSchedule.ts';

const tz = 'America/New_York';
const report: Scheduled = { tz, send_time: '18:00', cadence: 'daily', weekdays: [1, 2, 3, 4, 5] };
/** "9 18:00" is that day of March 2026 in New York, whose clocks go forward on Sunday the 8th. */
const at = (text: string) => {
  const [day, time] = text.split(' ');
  return Date.parse(`2026-03-${day.padStart(2, '0')}T${time}${Number(day) > 8 ? '-04:00' : '-05:00'}`);
};
const aWindow = (start: string, end: string): ReportWindow => ({ startMs: at(start), endMs: at(end) });
const evenings = (...days: number[]) =>
  days.slice(1).map((day, index) => aWindow(`${days[index]} 18:00`, `${day} 18:00`));

describe('the schedule', () => {
  it.each([
    ['2026-03-08', 2, tz, '2026-03-08T07:30Z'],
    ['2026-11-01', 1, tz, '2026-11-01T05:30Z'],
    ['2026-10-25', 2, 'Europe/Berlin', '2026-10-25T00:30Z'],
    ['2026-03-29', 3, 'Europe/Berlin', '2026-03-29T01:30Z'],
  ])('finds %s %i:30 in %s', (day, hour, zone, instant) => {
    expect(wallToMs(Date.parse(day), hour, 30, zone)).toBe(Date.parse(instant));
  });

  it.each<[string, Scheduled, string, { last?: string; enabled?: string }, ReportWindow[]]>([
    ['catches up', {}, '5 10:00', { last: '2 18:00' }, evenings(2, 3, 4)],
    ['spans a weekend and its clock change', {}, '9 19:00', { last: '6 18:00' }, evenings(6, 9)],
    ['sends nothing back-dated', {}, '4 17:00', { enabled: '4 10:00' }, []],
    ['begins at the send before it was switched on', {}, '4 18:05', { enabled: '4 10:00' }, evenings(3, 4)],
    ['reaches back a week at most', {}, '20 09:00', { last: '10 18:00' }, evenings(12, 13, 16, 17, 18, 19)],
    [
      'covers no time twice after a change',
      { send_time: '9:05' },
      '4 10:00',
      { last: '3 18:00' },
      [aWindow('3 18:00', '4 09:05')],
    ],
    [
      'leaves no gap where a weekly send was moved by an hour',
      { cadence: 'weekly', weekdays: [1], send_time: '19:00' },
      '16 19:05',
      { last: '9 18:00' },
      [aWindow('9 18:00', '16 19:00')],
    ],
    ['sends nothing while the clock is set back', {}, '3 19:00', { last: '5 18:00' }, []],
    [
      'is weekly on its first day',
      { cadence: 'weekly', weekdays: [5, 1] },
      '17 09:00',
      { last: '6 18:00' },
      evenings(6, 13),
    ],
    ['has no 24:00', { send_time: '24:00' }, '5 10:00', {}, []],
    ['needs a known zone', { tz: 'Mars/Olympus' }, '5 10:00', {}, []],
  ])('%s', (_case, changes, now, { last, enabled }, windows) => {
    const since = { lastPeriodEnd: last && at(last), enabledAt: enabled && at(enabled) };
    expect(dueWindows({ report: { ...report, ...changes }, nowMs: at(now), ...since })).toEqual(windows);
  });

  it('knows the window of a preview, and the next send', () => {
    expect(previewWindow(report, at('9 10:00'))).toEqual(aWindow('8 00:00', '9 00:00'));
    expect(previewWindow({ ...report, cadence: 'weekly' }, at('9 10:00'))).toEqual(
      aWindow('2 00:00', '9 00:00'),
    );
    expect(nextDueMs([{ ...report, send_time: '08:00', enabled: false }, report], at('6 19:00'))).toBe(
      at('9 18:00'),
    );
  });

  it.each([
    ['9 12:00', '10 12:00', 'Tuesday, March 10'],
    ['9 09:00', '10 09:00', 'Monday, March 9'],
    ['6 18:00', '9 18:00', 'Saturday, March 7 to Monday, March 9'],
    ['2 00:00', '9 00:00', 'March 2 to March 8'],
  ])('labels %s to %s', (start, end, label) => {
    expect(windowLabel(aWindow(start, end), tz)).toBe(label);
  });
});

describe('a report’s inputs', () => {
  const date = (day: number) => `2026-03-${String(day).padStart(2, '0')}`;
  const aDay = (day: number, done_ready: boolean | null, changes: Partial<MemberDay> = {}): MemberDay => ({
    member_user_id: 'ada',
    local_date: date(day),
    tz,
    done_ready,
    done: [],
    has_blocks: true,
    ...changes,
  });
  const inputs = (
    days: MemberDay[],
    window: ReportWindow,
    {
      horizons = {},
      roster = ['ada'],
      chosen = [] as string[],
      newest = null as NewestDay | null,
      member = {} as Partial<MemberRecord>,
    } = {},
  ) =>
    assembleReportInputs({
      store: { selectMemberDays: () => days, selectNewestDay: () => newest },
      report: { tz, member_user_ids: chosen },
      roster: roster.map((user_id) => ({
        user_id,
        last_staged_at: null,
        ...member,
      })),
      window,
      horizons,
    })!;
  const [toTuesday] = evenings(9, 10);

  it.each<[string, MemberDay[], ReportWindow, number, number | null, number?]>([
    ['cover a day that has ended', [aDay(9, true), aDay(10, true)], toTuesday, 9, null],
    ['wait for one that is not complete', [aDay(9, false)], toTuesday, 8, 9],
    ['take a gap ahead of a newer day as empty', [aDay(10, false)], toTuesday, 9, null],
    ['cover no day twice', [aDay(9, true)], toTuesday, 9, 10, 9],
    ['go by the member’s zone', [aDay(10, true, { tz: 'Asia/Tokyo' })], toTuesday, 10, null],
    [
      'stop at the first open day',
      [aDay(6, true), aDay(9, true), aDay(10, null), aDay(11, true)],
      evenings(6, 13)[0],
      9,
      10,
    ],
    [
      'give up on days that can’t change',
      [2, 3, 4, 5].map((day) => aDay(day, false)),
      evenings(12, 13)[0],
      4,
      5,
      1,
    ],
  ])('%s', (_case, days, window, through, pending, after) => {
    expect(inputs(days, window, { horizons: after ? { ada: date(after) } : {} }).members).toMatchObject([
      { covered_through: date(through), pending_from: pending && date(pending) },
    ]);
  });

  const setup = (at: string, open_from?: string | null) =>
    ({ setup: { at, open_from } }) as Partial<MemberRecord>;
  const evening = (day: number) => `${date(day)}T20:00-04:00`;
  const newestOf = (day: number) => ({ local_date: date(day), tz, staged_at: evening(day) });

  it.each<[string, Partial<MemberRecord>, NewestDay | null, number, number | null]>([
    ['was never heard of', {}, null, 8, null],
    ['shared days that this computer never held', { last_staged_at: evening(6) }, null, 8, 9],
    ['shared days since the newest one here', { last_staged_at: evening(6) }, newestOf(5), 8, 9],
    ['was last heard of with the newest one here', { last_staged_at: evening(6) }, newestOf(6), 8, null],
    ['was there afterwards, with nothing to share', setup(evening(10)), null, 9, null],
    ['has not been there since', setup(evening(9)), newestOf(6), 8, 9],
    ['still has something to share of it', setup(evening(10), date(9)), null, 8, 9],
    ['has something to share of a later day', setup(evening(10), date(10)), null, 9, null],
    [
      'was there, and shared days that this computer lacks',
      { ...setup(evening(10)), last_staged_at: evening(9) },
      newestOf(6),
      8,
      9,
    ],
    ['joined afterwards', { joined_at: `${date(10)}T09:00-04:00` }, null, 9, 10],
  ])('of a member without a stored day who %s', (_case, member, newest, through, pending) => {
    expect(inputs([], toTuesday, { member, newest }).members).toMatchObject([
      {
        entries: [],
        covered_through: date(through),
        pending_from: pending && date(pending),
        active: false,
      },
    ]);
  });

  it.each<[string, Partial<MemberRecord>, number | null]>([
    ['their computer still goes through it', setup(evening(11), date(9)), 9],
    ['they have another computer since yesterday', setup(evening(10), date(10)), 9],
    ['they have had another computer for longer', setup(evening(11), date(10)), null],
    ['they have left the team since, and come back', { joined_at: `${date(10)}T09:00-04:00` }, null],
  ])('wait for an incomplete day unless nothing more will come: %s', (_case, member, pending) => {
    expect(inputs([aDay(9, false)], toTuesday, { member }).members).toMatchObject([
      { pending_from: pending && date(pending), active: !pending },
    ]);
  });

  it.each([
    { chosen: ['cleo', 'ada', 'gone'], told: ['ada', 'cleo'] },
    { chosen: [], told: ['ada', 'ben', 'cleo'] },
  ])('hold of the members $told where $chosen are chosen', ({ chosen, told }) => {
    const roster = ['ada', 'ben', 'cleo'];
    const days = [...roster, 'gone'].map((id) => aDay(9, true, { member_user_id: id }));
    const { members, excluded } = inputs(days, toTuesday, { roster, chosen });
    expect([members.map(({ user_id }) => user_id), excluded]).toEqual([told, []]);
  });

  it('number the entries by time, without their places, and leave out whose program tells none', () => {
    const done = ['14:05', ''].map((time) => ({
      kind: 'done' as const,
      title: `At ${time}`,
      thread: '',
      at: time,
      places: [],
    }));
    const days = [aDay(9, true, { done }), aDay(9, null, { member_user_id: 'old' })];
    const entry = { date: date(9), thread: '', kind: 'done' };
    expect(inputs(days, toTuesday, { roster: ['ada', 'old', 'new'] })).toMatchObject({
      excluded: ['old'],
      members: [
        {
          user_id: 'ada',
          entries: [
            { id: 'e1', ...entry, title: 'At ' },
            { id: 'e2', ...entry, title: 'At 14:05' },
          ],
          covered_through: date(9),
          pending_from: null,
          active: true,
        },
        { user_id: 'new', entries: [], covered_through: date(8), pending_from: null, active: false },
      ],
    });
  });
});
