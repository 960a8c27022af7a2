import { describe, expect, it } from 'vitest';
import {
  calendarRuns,
  collapseToRuns,
  countSegments,
  type Dials,
  membershipChurn,
  type RunRow,
  titleTokens,
  toDayRun,
} from './collapseToRuns.ts';

/** "09:00-09:40 Fix login @s1 github.com,app:Code 30": extent, title, session, surfaces, active minutes. */
function aRow(text: string, id: string): RunRow {
  const [, from, to, title, session, surfaces, minutes] =
    /^(\S+)-(\S+) (.+?)(?: @(\S+))?(?: (\S*[:.]\S*))? (\d+)$/.exec(text)!;
  const at = (time: string) => `2026-03-10T${time.length === 5 ? `${time}:00.000` : time}Z`;
  return {
    id,
    occurred_at: at(from),
    inference_window: `[${at(from)},${at(to)})`,
    title,
    session_id: session ?? null,
    surfaces: surfaces?.split(',') ?? [],
    active_seconds: Number(minutes) * 60,
    local_date: '2026-03-10',
    source: 'inferred',
  };
}

const aDay = (rows: Record<string, string>) => Object.entries(rows).map(([id, text]) => aRow(text, id));

/** The runs as "ids: name". */
function runsOf(rows: Record<string, string>, dials?: Partial<Dials>): string[] {
  return collapseToRuns(aDay(rows), dials).runs.map((run) => {
    const { rowIds, name } = toDayRun(run);
    return `${rowIds.join('')}: ${name}`;
  });
}

const ORDINARY = {
  a: '09:00-09:40 Fix login flow @s1 example.com,app:Editor 30',
  b: '09:45-10:00 Review login PR @s2 example.com 10',
  c: '10:05-10:20 Lunch order @s3 app:Chat 10',
  d: '10:30-10:50 Fix login flow @s1 app:Editor 20',
  e: '10:40-10:55 Login token research @s4 google.com,example.org 15',
};

const OVERLAPPING = {
  p: '09:00-10:00 Quarterly budget @s1 example.com 40',
  q: '09:30-10:10 Vendor call @s9 app:Calls 30',
  r: '10:05-10:15 Quarterly budget @s9 app:Calls 5',
};

describe('collapseToRuns', () => {
  it('joins what belongs together and was resumed in time', () => {
    const { assignment, runs } = collapseToRuns(aDay(ORDINARY));
    expect(assignment).toEqual([0, 0, 1, 2, 2]);
    expect(countSegments(assignment)).toBe(3);
    expect(runsOf(ORDINARY)).toEqual([
      'ab: Fix login flow + 1 related',
      'c: Lunch order',
      'de: Fix login flow + 1 related',
    ]);
    expect(toDayRun(runs[0])).toMatchObject({
      dominant: 'Fix login flow',
      startMs: Date.parse('2026-03-10T09:00:00Z'),
      endMs: Date.parse('2026-03-10T10:00:00Z'),
      activeMin: 40,
    });
  });

  it('fuses overlapping runs of one task', () => {
    expect(runsOf(OVERLAPPING)).toEqual(['pqr: Quarterly budget + 1 related']);
    expect(runsOf(OVERLAPPING, { postMerge: false })).toEqual([
      'p: Quarterly budget',
      'qr: Vendor call + 1 related',
    ]);
  });

  const titles = (count: number) =>
    Object.fromEntries(
      Array.from({ length: count }, (_, index) => [
        index,
        `09:0${index}-09:0${index} T${index} example.com 1`,
      ]),
    );

  it.each<{ case: string; rows: Record<string, string>; dials?: Partial<Dials>; expected: string[] }>([
    { case: 'no rows', rows: {}, expected: [] },
    {
      case: 'a block may start the whole window after the run',
      rows: { a: '09:00-09:10 Plan 5', b: '09:25-09:30 Plan 5' },
      expected: ['ab: Plan'],
    },
    {
      case: 'and no millisecond later',
      rows: { a: '09:00-09:10 Plan 5', b: '09:25:00.001-09:30 Plan 5' },
      expected: ['a: Plan', 'b: Plan'],
    },
    {
      case: 'a block inside another ends no run early',
      rows: { a: '09:00-10:00 Plan 60', b: '09:10-09:20 Plan 5', c: '10:10-10:20 Plan 5' },
      expected: ['abc: Plan'],
    },
    {
      case: 'a hub ties nothing together',
      rows: { a: '09:00-09:10 Budget google.com 5', b: '09:10-09:20 Holiday google.com 5' },
      expected: ['a: Budget', 'b: Holiday'],
    },
    {
      case: 'but does under another guard',
      rows: { a: '09:00-09:10 Budget google.com 5', b: '09:10-09:20 Holiday google.com 4' },
      dials: { guard: 'host-only' },
      expected: ['ab: Budget + 1 related'],
    },
    {
      case: 'pools do not join by their title',
      rows: { a: '09:00-09:10 Mixed 5', b: '09:10-09:20 Mixed 5' },
      expected: ['a: Mixed', 'b: Mixed'],
    },
    {
      case: 'a named task names the run, however long the pool',
      rows: { a: '09:00-09:10 Mixed @s 9', b: '09:10-09:20 Budget @s 5' },
      expected: ['ab: Budget + 1 related'],
    },
    {
      case: 'a pool is called after the task that took most of it',
      rows: { a: '09:00-09:10 Mostly chat @s 9', b: '09:10-09:20 chat 5' },
      expected: ['ab: chat'],
    },
    {
      case: 'of equal titles the first names the run',
      rows: { a: '09:00-09:10 Zebra @s 5', b: '09:10-09:20 Ant @s 5' },
      expected: ['ab: Zebra + 1 related'],
    },
    {
      case: 'a run of ten titles takes another only for its session',
      rows: { ...titles(10), x: '09:20-09:21 New example.com 1' },
      expected: ['0123456789: T0 + 9 related', 'x: New'],
    },
    {
      case: 'with the gate off it takes any',
      rows: { ...titles(10), x: '09:20-09:21 New example.com 1' },
      dials: { gateAfterTitles: Number.POSITIVE_INFINITY },
      expected: ['0123456789x: T0 + 10 related'],
    },
  ])('$case', ({ rows, dials, expected }) => {
    expect(runsOf(rows, dials)).toEqual(expected);
  });

  it('takes for the calendar neither one place nor like names for one piece of work, but what goes on after a while', () => {
    const rows = aDay({
      a: '09:00-09:30 Offer for Northwind app:Word 30',
      b: '09:30-09:35 Question about the offer @mail app:Outlook 5',
      c: '09:35-09:50 Offer for Northwind app:Word 15',
      d: '09:50-10:10 Offer for Contoso app:Word 20',
      e: '10:10-10:20 Mixed @mail app:Outlook 10',
    });
    const runs = calendarRuns(rows).runs.map(toDayRun);
    expect(runs.map(({ name, rowIds }) => `${rowIds.join('')}: ${name}`)).toEqual([
      'ac: Offer for Northwind',
      'b: Question about the offer',
      'd: Offer for Contoso',
      'e: Mixed',
    ]);
  });

  it('reads what older rows lack from what they have', () => {
    const [row] = aDay({ a: '09:00-09:40 Plan 30' });
    const { blocks } = collapseToRuns([
      {
        ...row,
        inference_window: null,
        active_seconds: null,
        duration_minutes: 45,
        surfaces: '["app:Code#file:1"]',
      },
      { ...row, id: undefined, inference_window: '[x,2026-03-10T08:00:00Z)', surfaces: '{}' },
      { ...row, source: 'user', local_date: '2026-03-11' },
      { ...row, occurred_at: 'never' },
    ]);
    expect(
      blocks.map(({ start, end, activeMin, keys }) => [(end - start) / 60_000, activeMin, ...keys]),
    ).toEqual([
      [0, 30],
      [45, 45, 'app:Code'],
    ]);
  });

  it('gives the same runs for every order of the rows, and loses no minute', () => {
    const words = ['plan', 'login', 'budget', 'Mixed', 'chat'];
    let seed = 3;
    const below = (limit: number) => {
      seed = (seed * 48_271) % 2_147_483_647;
      return seed % limit;
    };
    for (let round = 0; round < 60; round++) {
      const rows = Array.from({ length: 25 }, (_, index) => {
        const minute = below(400);
        const clock = (value: number) =>
          `${String(9 + Math.floor(value / 60)).padStart(2, '0')}:${String(value % 60).padStart(2, '0')}`;
        const title = `${words[below(5)]}${below(2) ? '' : ` ${words[below(3)]}`}`;
        const extent = `${clock(minute)}-${clock(minute + 1 + below(30))}`;
        return aRow(`${extent} ${title} @s${below(8)} app:A${below(5)} ${1 + below(20)}`, String(index));
      });
      const expected = collapseToRuns(rows).runs.map(toDayRun);
      const minutes = rows.reduce((sum, row) => sum + row.active_seconds! / 60, 0);
      expect(expected.reduce((sum, run) => sum + run.activeMin, 0)).toBeCloseTo(minutes);
      expect(expected.flatMap(({ rowIds }) => rowIds)).toHaveLength(rows.length);
      expect(collapseToRuns(rows.toReversed()).runs.map(toDayRun)).toEqual(expected);
    }
  });

  it.each([
    [{ gapMinutes: -1 }, 'gapMinutes must be a non-negative number, got -1'],
    [{ gateAfterTitles: undefined }, 'gateAfterTitles must be >= 1 (Infinity = off), got undefined'],
    [{ gateMinStrength: 4 }, 'gateMinStrength must be 1, 2, or 3, got 4'],
  ])('refuses the dials %o', (dials, message) => {
    expect(() => collapseToRuns([], dials)).toThrow(message);
  });

  it('refuses rows of two days', () => {
    const [a, b] = aDay({ a: '09:00-09:10 Plan 5', b: '09:10-09:20 Plan 5' });
    const rows = [{ ...a, local_date: '2026-03-11' }, b, { ...b, local_date: null }];
    expect(() => collapseToRuns(rows)).toThrow("expects one day's rows, got 2026-03-10, 2026-03-11");
  });
});

it('compares groupings by the pairs they make', () => {
  const pairs = (...names: string[]) => new Set(names);
  expect([
    membershipChurn(pairs(), pairs()),
    membershipChurn(pairs('ab', 'cd'), pairs('ab')),
    membershipChurn(pairs('ab'), pairs('cd')),
  ]).toEqual([0, 0.5, 1]);
  expect([countSegments([]), countSegments([0, 0, 1, 0])]).toEqual([0, 3]);
});

it('takes the stems of a title’s words', () => {
  expect([...titleTokens('The Login-flow for “Grüße”, PR 1234567')]).toEqual(['login', 'flow', '123456']);
});
