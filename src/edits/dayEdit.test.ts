import { expect, it } from 'vitest';
import type { StretchGroup, TaskEventRow } from '../bridge/storeRows.ts';
import { aRow } from '../stats/testing/aTimeline.ts';
import { Sendable } from '../taskInference/index.ts';
import { applyResponse, followTasks, planPass } from './dayEdit.ts';
import { buildRequest } from './editRequest.ts';

const [design, call, budget] = [
  aRow('Design', '09:00', 40),
  aRow('Call', '11:00', 12),
  aRow('Budget', '13:00', 5),
];
const sendable = new Sendable(() => ({}), 'darwin');
const groupOf = (name: string, ...rows: TaskEventRow[]) => ({ name, rowIds: rows.map(({ id }) => id) });

function applied(rows: TaskEventRow[], groups: StretchGroup[], proposals: unknown): string[] {
  const next = applyResponse({ ...planPass({ rows, groups, sendable }), groups, out: { groups: proposals } });
  return next.map(({ name, rowIds }) => `${name}: ${rowIds.map((id) => id.slice(11)).join(' ')}`);
}

it.each<[string, StretchGroup[], unknown, string[]]>([
  [
    'nonsense',
    [],
    [null, 3, { stretches: 'all' }, { stretches: [0, 9, '1'] }],
    ['Design: 09:00', 'Call: 11:00', 'Budget: 13:00'],
  ],
  [
    'a stretch placed twice',
    [],
    [
      { stretches: [1, 1, 2], name: 'Logo — v2' },
      { stretches: [2, 3], existing: 1 },
    ],
    ['Logo - v2: 09:00 11:00', 'Budget: 13:00'],
  ],
  ['a banned name', [], [{ stretches: [1, 2, 3], name: ' Misc' }], ['Design: 09:00 11:00 13:00']],
  ['a name too long', [], [{ stretches: [1, 2, 3], name: 'x'.repeat(81) }], ['Design: 09:00 11:00 13:00']],
  ['two large tasks', [], [{ stretches: [3, 2], name: 'Admin' }], ['Admin: 13:00 11:00', 'Design: 09:00']],
  [
    'a group that grows',
    [groupOf('Design', design)],
    [{ stretches: [1, 2], existing: 1, name: 'Logo' }],
    ['Logo: 09:00 11:00 13:00'],
  ],
  [
    'the person’s group',
    [{ ...groupOf('Mine', budget), userNamed: true }],
    [{ stretches: [1, 2], existing: 1, name: 'Logo' }],
    ['Mine: 13:00 09:00 11:00'],
  ],
  [
    'nothing about the person’s group of one task',
    [{ ...groupOf('Mine', design), userNamed: true }],
    [],
    ['Mine: 09:00', 'Call: 11:00', 'Budget: 13:00'],
  ],
])('applies an answer with %s', (_case, groups, proposals, expected) => {
  const before = structuredClone(groups);
  expect(applied([design, call, budget], groups, proposals)).toEqual(expected);
  expect(groups).toEqual(before);
});

it('lets the rest of a run follow its group and a glance the nearest one, but no open run and no own row', () => {
  const rows = [design, aRow('Design', '09:41', 5), aRow('Near', '10:00', 1), aRow('Far', '10:17', 1)];
  const open = [
    call,
    aRow('Call', '11:13', 5, { settled: 0 }),
    aRow('Lunch', '12:00', 30, { source: 'user' }),
  ];
  expect(applied([...rows, ...open], [groupOf('Design', design)], [])).toEqual(['Design: 09:00 09:41 10:00']);
});

it('leaves a group its name when a task of another one is renamed', () => {
  const rows = [design, aRow('Mail', '09:41', 1), call];
  const groups = [groupOf('Logo', design, rows[1]), groupOf('Call', call)];
  const { blockOf } = planPass({ rows, groups, sendable });
  expect(followTasks(groups, blockOf, { rows: [call], to: 'Call' })).toEqual(groups);
});

it('tells the backend of the groups and of the new stretches', () => {
  const groups = [groupOf('Design', design), groupOf('Gone', budget)];
  const plan = planPass({ rows: [design, aRow('Design', '09:41', 5)], groups, sendable });
  expect(
    buildRequest({ ...plan, groups, tz: 'Asia/Kolkata', date: '2026-03-10', context: 'I draw' }),
  ).toEqual({
    context: 'I draw',
    date: '2026-03-10',
    settledThrough: '3:16 PM',
    groups: [
      {
        index: 1,
        name: 'Design',
        when: '2:30 PM to 3:10 PM',
        activeMin: 40,
        tasks: [{ title: 'Design', min: 40 }],
      },
      { index: 2, name: '', when: '', activeMin: 0, tasks: [] },
    ],
    stretches: [
      {
        index: 1,
        when: '3:11 PM to 3:16 PM',
        activeMin: 5,
        blocks: 1,
        tasks: [{ title: 'Design', min: 5 }],
        where: ['Design'],
        continues: 1,
      },
    ],
  });
});
