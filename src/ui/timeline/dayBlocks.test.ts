import { withLiveTask } from '@workmosaic/shared';
import { expect, it, vi } from 'vitest';
import { buildDayBlocks, buildRangeBlocks, type DayRun } from './dayBlocks.ts';
import { runsDaySignature } from './daySignature.ts';
import { aRow, told } from './testing/testRows.ts';
import { visibleDayKeys } from './visibleDays.ts';

const aRun = (dominant: string, ...rowIds: string[]): DayRun => ({
  name: `${dominant} + 1 related`,
  dominant,
  startMs: 0,
  endMs: 0,
  activeMin: 0,
  rowIds,
});
const plan = aRow('Plan draft', '08:00', '08:20', { surfaces: ['docs.google.com'] });
const numbers = aRow('Budget numbers', '08:20', '08:50', { surfaces: ['app:Excel'] });

it('draws a named stretch as one block that can be renamed, its rows as they are stored', () => {
  const groups = [null, { name: 'Quarterly planning', rowIds: [plan.id, numbers.id] }];
  const runs = [aRun('Planning run', plan.id, numbers.id)];
  expect(buildDayBlocks(runs, [plan, numbers], groups, '2026-03-04')).toEqual([
    expect.objectContaining({
      title: 'Quarterly planning',
      edit: { localDate: '2026-03-04', index: 1 },
      events: [plan, numbers],
      multitasks: [
        { title: 'Budget numbers', minutes: 30, share: 0.6 },
        { title: 'Plan draft', minutes: 20, share: 0.4 },
      ],
      surfaces: ['app:Excel'],
    }),
  ]);
});

it.each([
  {
    case: 'a run joins rows under its own task',
    runs: [aRun('Plan draft', plan.id, numbers.id)],
    groups: [],
    blocks: ['08:00-08:50 Plan draft'],
  },
  {
    case: 'a name that no row carries gives way to the largest task',
    runs: [aRun('Elsewhere', plan.id, numbers.id)],
    groups: [],
    blocks: ['08:00-08:50 Budget numbers'],
  },
  {
    case: 'a pool names nothing',
    runs: [aRun('Mixed', plan.id, numbers.id)],
    groups: [{ name: 'Mixed', rowIds: [plan.id, numbers.id] }],
    blocks: ['08:00-08:20 Plan draft', '08:20-08:50 Budget numbers'],
  },
  ...['Plan draft', 'Plan Draft', 'Plan draft and numbers'].map((name) => ({
    case: `a stretch that is only called “${name}” leaves each of its tasks its own name`,
    runs: [aRun('Plan draft', plan.id), aRun('Budget numbers', numbers.id)],
    groups: [{ name, rowIds: [plan.id, numbers.id] }],
    blocks: ['08:00-08:20 Plan draft', '08:20-08:50 Budget numbers'],
  })),
  {
    case: 'unless the person called it so',
    runs: [aRun('Plan draft', plan.id), aRun('Budget numbers', numbers.id)],
    groups: [{ name: 'Plan draft', rowIds: [plan.id, numbers.id], userNamed: true }],
    blocks: ['08:00-08:50 Plan draft'],
  },
])('$case', ({ runs, groups, blocks }) => {
  expect(told(buildDayBlocks(runs, [plan, numbers], groups))).toEqual(blocks);
});

it('names no piece of a stretch after the work of the live row that cuts it', () => {
  const live = aRow('Sales meeting', '08:50', '10:00', { is_live: true });
  const after = aRow('Mostly Email', '10:00', '10:20');
  const ids = [numbers.id, live.id, after.id];
  const groups = [{ name: 'Selling', rowIds: ids }];
  expect(told(buildDayBlocks([aRun('Sales meeting', ...ids)], [numbers, live, after], groups))).toEqual([
    '08:20-08:50 Budget numbers',
    '08:50-10:00 Sales meeting',
    '10:00-10:20 Email',
  ]);
});

it('draws only the days asked for, in order', () => {
  const tomorrow = { ...numbers, local_date: '2026-03-05' };
  const blocks = (...days: string[]) => told(buildRangeBlocks({}, [tomorrow, plan], days, 'UTC'));
  expect(blocks('2026-03-05', '2026-03-04')).toEqual([
    '08:00-08:20 Plan draft',
    '08:20-08:50 Budget numbers',
  ]);
  expect(blocks('2026-03-04')).toEqual(['08:00-08:20 Plan draft']);
});

it('signs the stored rows of a day', () => {
  const sign = (...rows: (typeof plan)[]) => runsDaySignature(rows, '2026-03-04');
  const signature = sign(plan, numbers);
  const other = { ...plan, local_date: '2026-03-05' };
  const live = { ...plan, id: 'live', is_live: true };
  expect(sign(other, numbers, live, plan)).toBe(signature);
  for (const change of [{ title: 'Plan' }, { surfaces: [] }, { source: 'user' }, { active_seconds: 1 }]) {
    expect(sign({ ...plan, ...change }, numbers)).not.toBe(signature);
  }
});

it('shows the live row in place of the stored one that it continues', () => {
  const live = { ...numbers, is_live: true };
  expect(withLiveTask([numbers, plan], live)).toEqual([plan, live]);
  // Short visits get another title with each further one, and by it another id.
  const mixed = { ...live, id: 'mixed', title: 'Mixed' };
  const ownNote = { ...numbers, id: 'note', source: 'user' };
  expect(withLiveTask([numbers, ownNote, plan], mixed)).toEqual([ownNote, plan, mixed]);
});

it('loads a day with its neighbours and a week from Saturday to Sunday', () => {
  const wednesday = new Date(2026, 2, 4, 15);
  vi.useFakeTimers({ now: wednesday });
  expect(visibleDayKeys('day', wednesday)).toEqual(['2026-03-03', '2026-03-04', '2026-03-05']);
  const week = visibleDayKeys('week', wednesday);
  expect([week.length, week[0], week.at(-1)]).toEqual([9, '2026-02-28', '2026-03-08']);
});
