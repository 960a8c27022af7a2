import { parseWindowEnd } from '@workmosaic/shared';
import fc from 'fast-check';
import { describe, expect, it } from 'vitest';
import { groupByLocalDate, rowsByDay } from './taskRow.ts';
import { aRow, told } from './testing/testRows.ts';
import { inferredEventIds, mergeTimelineBlocks, userEventIds } from './timelineBlocks.ts';

const merged = (...rows: Parameters<typeof mergeTimelineBlocks>[0]) => told(mergeTimelineBlocks(rows));

describe('a day of rows', () => {
  it('reads as a few blocks', () => {
    const day = [
      aRow('Auth refactor', '08:02', '08:31'),
      aRow('Email', '08:31', '08:34'),
      aRow('Auth refactor', '08:34', '09:10'),
      aRow('Mixed', '09:12', '09:15'),
      aRow('Standup', '09:30', '09:46'),
      aRow('Quarterly plan', '10:00', '10:40'),
      aRow('Hiring', '10:41', '11:20'),
      aRow('Hiring', '11:28', '11:36'),
      aRow('Dentist', '12:00', '12:05', { source: 'user' }),
      aRow('Bug triage', '12:06', '12:12'),
      aRow('Release notes', '14:00', '14:09', { is_live: true }),
    ];
    expect(merged(...day.toReversed())).toEqual([
      '08:02-09:15 Auth refactor',
      '09:30-09:46 Standup',
      '10:00-10:40 Quarterly plan',
      '10:41-11:36 Hiring',
      '12:00-12:05 Dentist',
      '12:06-12:12 Bug triage',
      '14:00-14:09 Release notes',
    ]);
  });

  it.each([
    {
      case: 'joins the neighbour of the same task before the larger one',
      rows: [aRow('A', '08:00', '09:30'), aRow('B', '09:33', '09:38'), aRow('B', '09:46', '10:10')],
      blocks: ['08:00-09:30 A', '09:33-10:10 B'],
    },
    {
      case: 'joins the larger neighbour before the nearer one',
      rows: [aRow('A', '08:00', '09:30'), aRow('B', '09:38', '09:43'), aRow('C', '09:44', '10:10')],
      blocks: ['08:00-09:43 A', '09:44-10:10 C'],
    },
    {
      case: 'keeps a short row beyond ten minutes on its own',
      rows: [aRow('A', '08:00', '08:30'), aRow('B', '08:41', '08:45')],
      blocks: ['08:00-08:30 A', '08:41-08:45 B'],
    },
    {
      case: 'keeps a short row that would cost its neighbour its title',
      rows: [aRow('Mixed', '08:00', '08:20'), aRow('B', '08:21', '08:25')],
      blocks: ['08:00-08:20 Mixed', '08:21-08:25 B'],
    },
    {
      case: 'joins one task across ten minutes, not eleven',
      rows: [aRow('A', '08:00', '08:20'), aRow('A', '08:30', '08:50'), aRow('A', '09:01', '09:20')],
      blocks: ['08:00-08:50 A', '09:01-09:20 A'],
    },
    {
      case: 'never merges a row of the person or the live row',
      rows: [
        aRow('A', '08:00', '08:20'),
        aRow('A', '08:20', '08:22', { source: 'user' }),
        aRow('A', '08:22', '08:24', { is_live: true }),
      ],
      blocks: ['08:00-08:20 A', '08:20-08:22 A', '08:22-08:24 A'],
    },
  ])('$case', ({ rows, blocks }) => {
    expect(merged(...rows)).toEqual(blocks);
  });

  it.each([
    { case: 'short switches between all kinds of work', tasks: 11, minutes: 5, least: 12, most: 16 },
    { case: 'many short pieces of work, each of one task', tasks: 11, minutes: 20, least: 24, most: 24 },
  ])('draws a day of $case in $least to $most blocks', ({ tasks, minutes, least, most }) => {
    const clock = (minute: number) => new Date(minute * 60_000).toISOString().slice(11, 16);
    const day = Array.from({ length: 480 / minutes }, (_, index) => {
      const from = 480 + index * minutes;
      return aRow(`Task ${(index * 7 + (index % 3)) % tasks}`, clock(from), clock(from + minutes));
    });
    const { length } = mergeTimelineBlocks(day);
    expect([length >= least, length <= most]).toEqual([true, true]);
  });

  it('draws a row without window or time as half an hour, and nothing shorter than a minute', () => {
    const bare = { inference_window: null, active_seconds: null };
    const [block] = mergeTimelineBlocks([aRow('A', '08:00', '08:00', bare)]);
    expect(block).toMatchObject({ span_minutes: 30, dominant_minutes: 30, focus_ratio: 1 });
    expect(mergeTimelineBlocks([aRow('A', '08:00', '08:00')])[0].span_minutes).toBe(1);
    expect(mergeTimelineBlocks([aRow('A', '08:00', '09:00', { occurred_at: 'soon' })])).toEqual([]);
  });
});

describe('a block of several tasks', () => {
  const shared = (minutes: Record<string, number>) =>
    mergeTimelineBlocks(
      Object.entries(minutes).map(([title, active]) =>
        aRow(title, '08:00', '08:01', { minutes: active, surfaces: [title.toLowerCase()] }),
      ),
    );

  it.each<{ minutes: Record<string, number>; titles: string[]; is_shared: boolean }>([
    { minutes: { A: 40, B: 35 }, titles: ['A', 'B'], is_shared: true },
    { minutes: { A: 60, B: 25, Mixed: 15 }, titles: ['A'], is_shared: false },
    { minutes: { A: 30, B: 26, C: 24, Mixed: 20 }, titles: ['A', 'B'], is_shared: true },
    { minutes: { A: 45, B: 15, C: 15, Mixed: 25 }, titles: ['Mixed'], is_shared: false },
    { minutes: { Mixed: 25 }, titles: ['Mixed'], is_shared: false },
  ])('is titled $titles for $minutes', ({ minutes, titles, is_shared }) => {
    const blocks = shared(minutes);
    expect(blocks.map((block) => block.title)).toEqual(titles);
    expect(blocks.every((block) => block.is_shared === is_shared)).toBe(true);
  });

  it('keeps key, minutes and surfaces of its largest task when none dominates', () => {
    expect(shared({ B: 14, A: 45, C: 16, Mixed: 25 })).toEqual([
      expect.objectContaining({
        key: 'A@08:00',
        is_mixed: true,
        dominant_minutes: 45,
        total_minutes: 100,
        focus_ratio: 0.45,
        surfaces: ['a'],
        multitasks: [
          { title: 'A', minutes: 45, share: 0.45 },
          { title: 'Mixed', minutes: 25, share: 0.25 },
          { title: 'C', minutes: 16, share: 0.16 },
          { title: 'B', minutes: 14, share: 0.14 },
        ],
      }),
    ]);
    expect(shared({ Mixed: 25 })[0]).toMatchObject({ dominant_minutes: 25, focus_ratio: 1 });
  });
});

it('loses no row, whatever the day', () => {
  const anyRow = fc.record({
    title: fc.constantFrom('A', 'B', 'C', 'D', 'Mixed'),
    start: fc.integer({ min: 0, max: 600 }),
    length: fc.integer({ min: 0, max: 60 }),
    source: fc.constantFrom('inferred', 'inferred', 'inferred', 'user'),
  });
  fc.assert(
    fc.property(fc.array(anyRow, { maxLength: 60 }), (drawn) => {
      const at = (minute: number) => new Date(Date.UTC(2026, 2, 4, 0, minute)).toISOString().slice(11, 16);
      const rows = drawn.map(({ title, start, length, source }, index) =>
        aRow(title, at(start), at(start + length), { id: String(index), source }),
      );
      const blocks = mergeTimelineBlocks(rows);
      const drawnIds = new Set(blocks.flatMap((block) => block.events.map((row) => row.id)));
      expect(drawnIds.size).toBe(rows.length);
      expect(mergeTimelineBlocks(rows)).toEqual(blocks);
    }),
  );
});

it('names the rows that a rename or a delete may touch', () => {
  const [block] = mergeTimelineBlocks([aRow('A', '08:00', '08:40'), aRow('B', '08:40', '08:45')]);
  expect([inferredEventIds(block), userEventIds(block)]).toEqual([['A@08:00'], []]);
  const [settling] = mergeTimelineBlocks([aRow('A', '08:00', '08:40', { settled: 0 })]);
  expect(inferredEventIds(settling)).toEqual([]);
  const [own] = mergeTimelineBlocks([aRow('A', '08:00', '08:40', { source: 'user' })]);
  expect([inferredEventIds(own), userEventIds(own)]).toEqual([[], ['A@08:00']]);
});

it.each([
  ['[2026-03-04T08:00:00Z,2026-03-04T09:00:00Z)', 9],
  ['( "2026-03-04 08:00:00+00" , "2026-03-04 09:30:00+00" ]', 9.5],
  ['[2026-03-04T08:00:00Z)', null],
  ['[2026-03-04T08:00:00Z,later)', null],
  [null, null],
])('reads the end of the window %s', (window, hour) => {
  const end = hour === null ? null : Date.UTC(2026, 2, 4, 0, hour * 60);
  expect(parseWindowEnd({ inference_window: window })).toBe(end);
});

it('groups rows by the day they say, else by the day of the zone', () => {
  const late = aRow('B', '23:30', '23:40', { local_date: null });
  const rows = [aRow('A', '08:00', '09:00'), late, { ...late, source: 'user' }];
  expect([...groupByLocalDate(rows, 'Europe/Berlin').keys()]).toEqual(['2026-03-04', '2026-03-05']);
  expect(Object.entries(rowsByDay(rows, 'Europe/Berlin'))).toEqual([
    ['2026-03-05', 1],
    ['2026-03-04', 1],
  ]);
  expect(rowsByDay(rows, 'Europe/Berlin', 1)).toEqual({ '2026-03-05': 1 });
});
