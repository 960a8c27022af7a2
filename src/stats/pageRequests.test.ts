import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import type { RunsForRange, SpanView } from '../bridge/channels/timeline.ts';
import type { RequestChannel } from '../bridge/channels.ts';
import type { TaskEventRow } from '../bridge/storeRows.ts';
import { BlockStore } from './blockStore.ts';
import { type Span, SpanStore } from './spanStore.ts';
import { StatsCache } from './statsCache.ts';
import { registerStatsHandlers, type StatsHandlerDeps } from './statsHandlers.ts';
import type { NewTaskEventRow } from './taskEventRows.ts';
import { TaskEventStore } from './taskEventStore.ts';
import { registerTimelineHandlers, type TimelineHandlerDeps } from './timelineHandlers.ts';

const NINE = Date.parse('2026-03-10T09:00:00.000Z');
const MINUTE = 60_000;

let folder: string;
let tasks: TaskEventStore;
let blocks: BlockStore;
let spans: SpanStore;
let userId: string | null;
let openVisit: Span | null;

const handlers = new Map<string, (...args: unknown[]) => unknown>();
const registry = {
  handle: (channel: string, handler: never) => void handlers.set(channel, handler),
  listen: () => {},
};
const ask = <Answer = unknown>(channel: RequestChannel, args?: unknown) =>
  handlers.get(channel)!(null, args) as Answer;

function register(
  services: TimelineHandlerDeps['services'] & StatsHandlerDeps['services'],
  spanStore: SpanStore | null,
): void {
  registerTimelineHandlers(registry, {
    services,
    getSpanStore: () => spanStore,
    getLiveBlock: () => {
      throw new Error('no engine');
    },
    getOpenVisit: () => openVisit,
    getUnnamedVisit: () => null,
    getWaitingWork: () => [],
    dayOfWork: () => undefined,
  });
  registerStatsHandlers(registry, { services });
}

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'requests-'));
  tasks = new TaskEventStore({ userDataDir: folder });
  blocks = new BlockStore({ userDataDir: folder });
  spans = new SpanStore({ userDataDir: folder });
  userId = 'ann';
  openVisit = null;
  const authManager = {
    ensureValidToken: async () => userId !== null,
    getSession: () => (userId === null ? null : { user: { id: userId } }),
  };
  const cache = new StatsCache({
    authManager,
    taskEventStore: tasks,
    blockStore: blocks,
    getTimezone: () => 'UTC',
    now: () => NINE,
  });
  register({ authManager, taskEventStore: tasks, blockStore: blocks, statsCache: cache }, spans);
});

afterEach(() => {
  tasks.close();
  blocks.close();
  rmSync(folder, { recursive: true, force: true });
});

function aRow(id: string, minute: number, more: Partial<TaskEventRow> = {}): NewTaskEventRow {
  const start = new Date(NINE + minute * MINUTE).toISOString();
  return {
    id,
    user_id: 'ann',
    occurred_at: start,
    title: `Task ${id}`,
    active_seconds: 300,
    source: 'inferred',
    local_date: '2026-03-10',
    surfaces: ['app:Code'],
    ...more,
  };
}

describe('runs of some days', () => {
  const runs = (fromDate: unknown, toDate: unknown) =>
    ask<RunsForRange>('tasks:runsForRange', { fromDate, toDate });
  const NONE = { days: {}, edits: {}, bandMinActiveSec: 300 };

  it('come with the stretches that were named, one day at a time', () => {
    const groups = [{ name: 'Planning', rowIds: ['a'], userNamed: true }];
    tasks.setDayEdit({ userId: 'ann', localDate: '2026-03-10', groups });
    tasks.syncTimeline({
      userId: 'ann',
      freezeRows: [
        aRow('a', 0),
        aRow('b', 5, { title: 'Task a' }),
        aRow('next', 1440, { local_date: '2026-03-11' }),
      ],
      tailRows: [aRow('c', 400)],
    });
    tasks.insert(aRow('own', 2880, { local_date: '2026-03-12', source: 'user' }));
    const answer = runs('2026-03-08', '2026-03-16');
    expect(answer.edits).toEqual({ '2026-03-10': groups });
    const rowIds = Object.entries(answer.days).map(([day, list]) => [day, list.map((run) => run.rowIds)]);
    expect(rowIds).toEqual([
      ['2026-03-10', [['a', 'b'], ['c']]],
      ['2026-03-11', [['next']]],
      ['2026-03-12', []],
    ]);
    userId = 'ben';
    expect(runs('2026-03-08', '2026-03-16')).toEqual(NONE);
  });

  it.each([
    ['2026-03-10', '2026-03-09'],
    ['2026-13-01', '2026-13-02'],
    ['2026-02-30', '2026-03-02'],
    ['2026-03-01', '2026-03-10'],
    [undefined, 5],
  ])('from %s to %s are none', (fromDate, toDate) => {
    tasks.insert(aRow('a', 0, { local_date: '2026-03-02' }));
    expect(runs(fromDate, toDate)).toEqual(NONE);
  });
});

it('shows visits without what was captured on them', async () => {
  const aVisit = (span_id: string, minute: number, user_id = 'ann') =>
    ({
      span_id,
      user_id,
      surface_type: 'app',
      surface_identity: 'app:Mail',
      app: 'Mail',
      surface_title: 'Secret offer',
      surface_text: 'Secret offer to Ben',
      first_opened_at: NINE + minute * MINUTE,
      last_active_at: NINE + (minute + 10) * MINUTE,
      active_seconds: 60,
    }) as Span;
  for (const visit of [
    aVisit('late', 9),
    aVisit('early', -5),
    aVisit('his', 0, 'ben'),
    aVisit('gone', -60),
  ]) {
    await spans.append(visit);
  }
  await spans.appendAttributions([{ span_id: 'early', session_id: 's' }]);
  const read = async (more = {}) => {
    const window = { from: NINE, to: NINE + 30 * MINUTE, ...more };
    return (await ask<Promise<{ spans: SpanView[] }>>('spans:getForBlock', window)).spans;
  };
  openVisit = { ...aVisit('open', 12), session_id: 's' };
  const shown = await read();
  expect(shown.map(({ span_id, session_id }) => [span_id, session_id])).toEqual([
    ['early', 's'],
    ['late', null],
    ['open', 's'],
  ]);
  expect([JSON.stringify(shown).includes('Secret'), shown[0].media_active_seconds]).toEqual([false, 0]);
  expect(await read({ userId: 'ben' })).toEqual([]);
  userId = null;
  expect(await read()).toEqual([]);
});

it('answers statistics for whoever is signed in', async () => {
  const none = { blockEvents: [], taskEvents: [], unblockDays: [] };
  tasks.insert(aRow('a', -5));
  blocks.ensureUser('ann');
  blocks.insertBlock({
    id: 'x',
    occurred_at: new Date(NINE).toISOString(),
    local_date: '2026-03-10',
    source: 'text',
  });
  expect(await ask('stats:getSnapshot')).toMatchObject({
    taskEvents: [{ id: 'a' }],
    blockEvents: [{ id: 'x' }],
    lifetimeCount: 1,
    isPrimed: true,
    userId: 'ann',
  });
  const month = { from: '2026-03-01', to: '2026-04-01' };
  for (const blocksOnly of [false, true]) {
    expect(await ask('stats:fetchRange', { ...month, blocksOnly })).toMatchObject({
      taskEvents: blocksOnly ? [] : [{ id: 'a' }],
      blockEvents: [{ id: 'x' }],
    });
  }
  expect(await ask('stats:getBlockHistory')).toEqual({
    blockEvents: [expect.objectContaining({ id: 'x' })],
    unblockDays: [],
    lifetimeCount: 1,
    userId: 'ann',
  });
  expect(await ask('stats:getDayBlocks', '2026-03-10')).toMatchObject({
    rows: [{ id: 'x' }],
    unblockDay: null,
    error: null,
  });
  expect(await ask('stats:getDayBlocks', '')).toMatchObject({ rows: [], error: 'unavailable' });
  userId = null;
  expect(await ask('stats:getSnapshot')).toEqual({
    ...none,
    lifetimeCount: 0,
    isPrimed: false,
    userId: null,
  });
  await expect(ask('stats:getBlockHistory')).rejects.toThrow('not_authenticated');
  expect(await ask('stats:getDayBlocks', '2026-03-10')).toMatchObject({ error: 'not_authenticated' });
});

it('answers with nothing while the services are absent', async () => {
  const services = {
    authManager: undefined,
    taskEventStore: undefined,
    blockStore: undefined,
    statsCache: undefined,
  };
  register(services, null);
  const none = { blockEvents: [], taskEvents: [], unblockDays: [] };
  expect(ask('tasks:getLive')).toEqual({ liveBlock: null, unnamedVisit: null, waitingWork: [] });
  expect(await ask('spans:getForBlock', {})).toEqual({ spans: [] });
  expect(await ask('spans:getForDay', '2026-03-10')).toEqual({ activeSeconds: 0, spans: [] });
  expect(await ask('stats:fetchRange', { from: '2026-03-01', to: '2026-04-01' })).toEqual({
    ...none,
    error: 'cache_not_initialized',
  });
  expect(await ask('stats:fetchPage', { table: 'task_events', before: '2026-04-01' })).toEqual({
    rows: [],
    error: 'cache_not_initialized',
  });
  expect(await ask('stats:getSnapshot')).toEqual({
    ...none,
    lifetimeCount: 0,
    isPrimed: false,
    userId: null,
  });
});
