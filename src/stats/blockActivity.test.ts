import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { TaskEventRow } from '../bridge/storeRows.ts';
import { buildActivity } from './blockActivity.ts';
import { BlockActivityRunner, type BlockActivityRunnerDeps } from './blockActivityRunner.ts';
import { resolveBlockActivity } from './resolveActivity.ts';
import { type Span, SpanStore } from './spanStore.ts';
import type { NewTaskEventRow } from './taskEventRows.ts';
import { TaskEventStore } from './taskEventStore.ts';

const NINE = Date.parse('2026-03-10T09:00:00.000Z');
const MINUTE = 60_000;

const iso = (minute: number) => new Date(NINE + minute * MINUTE).toISOString();

/** A visit that began `minute` minutes after nine. */
function aVisit(span_id: string, minute: number, more: Partial<Span> = {}): Span {
  return {
    span_id,
    user_id: 'ann',
    surface_type: 'app',
    surface_identity: 'app:Code#file:1a2b',
    app: 'Code',
    surface_title: `Window ${span_id}`,
    first_opened_at: NINE + minute * MINUTE,
    last_active_at: NINE + (minute + 5) * MINUTE,
    active_seconds: 60,
    ...more,
  } as Span;
}

function aRow(id: string, from: number, to: number, more: Partial<TaskEventRow> = {}): NewTaskEventRow {
  return {
    id,
    occurred_at: iso(from),
    inference_window: `[${iso(from)},${iso(to)})`,
    title: `Task ${id}`,
    session_id: `s-${id}`,
    source: 'inferred',
    surfaces: ['app:Code'],
    ...more,
  };
}

describe('the list of pages and windows', () => {
  const web = (url: string, title: string | null, active_seconds: number, more: Partial<Span> = {}) =>
    aVisit('w', 0, {
      surface_type: 'web',
      app: 'Arc',
      surface_identity: url,
      surface_title: title,
      active_seconds,
      ...more,
    });

  it('sums up what is the same page or window, and nothing else', () => {
    const picked = [
      web('https://example.com/a', 'A', 30),
      web('https://example.com/a', 'B', 20),
      web('https://example.com/a', 'A', 0.5, { app: 'Safari' }),
      aVisit('x', 0, { app: 'Foo', surface_title: 'Bar baz', active_seconds: 9 }),
      aVisit('y', 0, { app: 'Foo Bar', surface_title: 'baz', active_seconds: 8 }),
      aVisit('z', 0, { app: '', surface_title: 'Window', convo_title: 'Ann', active_seconds: 7 }),
      web('https://example.com/'.padEnd(350, 'a'), 'T'.repeat(250), 1),
    ];
    const list = buildActivity(picked);
    expect(list.slice(0, 5)).toEqual([
      { url: 'https://example.com/a', title: 'A', seconds: 31 },
      { url: 'https://example.com/a', browser: 'Arc', title: 'B', seconds: 20 },
      { app: 'Foo', title: 'Bar baz', seconds: 9 },
      { app: 'Foo Bar', title: 'baz', seconds: 8 },
      { app: 'Code', title: 'Ann', seconds: 7 },
    ]);
    expect([list[5].url?.length, list[5].title.length]).toEqual([300, 200]);
  });

  it('is made for a row that has none, within the time that the row took', () => {
    const visits = [aVisit('a', 0), aVisit('b', 20), aVisit('other', 40)];
    const sessions = new Map(visits.map(({ span_id }) => [span_id, 's-a']));
    const row = { ...aRow('a', 0, 30), duration_minutes: 25 } as TaskEventRow;
    const titles = (changes: Partial<TaskEventRow>) =>
      resolveBlockActivity({ ...row, ...changes }, visits, sessions).map(({ title }) => title);
    expect(titles({})).toEqual(['Window a', 'Window b']);
    // The next window comes to the front while the one before is still open for a moment.
    expect(titles({ occurred_at: iso(0.01), inference_window: `[${iso(0.01)},${iso(20.01)})` })).toEqual([
      'Window a',
    ]);
    expect(titles({ inference_window: null })).toEqual(['Window a', 'Window b']);
    expect(titles({ activity: [] })).toEqual([]);
    expect(titles({ occurred_at: 'never' })).toEqual([]);
  });
});

describe('a drain', () => {
  let folder: string;
  let store: TaskEventStore;
  let spans: SpanStore;
  let events: string[];

  beforeEach(() => {
    folder = mkdtempSync(join(tmpdir(), 'activity-'));
    store = new TaskEventStore({ userDataDir: folder });
    spans = new SpanStore({ userDataDir: folder });
    events = [];
  });

  afterEach(() => {
    store.close();
    rmSync(folder, { recursive: true, force: true });
  });

  const drain = (deps: Partial<BlockActivityRunnerDeps> = {}) =>
    new BlockActivityRunner({
      taskEventStore: store,
      spanStore: spans,
      logger: { log: ({ evt, id, reason }) => events.push([evt, id ?? reason].join(' ')) },
      currentUserId: () => 'ann',
      onWritten: () => undefined,
      afterDrain: () => undefined,
      now: () => NINE + 24 * 60 * MINUTE,
      ...deps,
    }).drain('ann');

  const freeze = (...freezeRows: NewTaskEventRow[]) => store.syncTimeline({ userId: 'ann', freezeRows });

  const lists = () =>
    Object.fromEntries(
      store
        .selectRange({ userId: 'ann', fromIso: '0', toIso: '9' })
        .data.map(({ id, activity }) => [id, activity?.map(({ title }) => title.slice(7)).join(' ') ?? null]),
    );

  it('is not held up by a visit that names no surface', async () => {
    const nowhere = { surface_identity: undefined, app: undefined };
    await spans.append(aVisit('a', 0, nowhere));
    await spans.append(aVisit('b', 30, nowhere));
    await spans.appendAttributions([{ span_id: 'a', session_id: 's-first' }]);
    freeze(aRow('first', 0, 30), aRow('second', 30, 60));
    await drain();
    expect(lists()).toEqual({ first: 'a', second: '' });
  });

  it('gives each row the visits of its session, or those on its surfaces', async () => {
    const chat = { surface_identity: 'app:Chat', app: 'Chat' };
    for (const visit of [
      aVisit('a', 0),
      aVisit('last', 25, { active_seconds: 300 }),
      aVisit('chat', 10, chat),
      aVisit('late', 35),
      aVisit('loose', 40, chat),
      aVisit('his', 5, { user_id: 'ben' }),
    ]) {
      await spans.append(visit);
    }
    await spans.appendAttributions(['a', 'last', 'his'].map((span_id) => ({ span_id, session_id: 's-1' })));
    freeze(
      aRow('1', 0, 30),
      aRow('2', 30, 60),
      aRow('pool', 0, 60, { title: 'Mostly chat', surfaces: ['app:Chat'], session_id: 's-1' }),
      aRow('windowless', 0, 30, { inference_window: null }),
    );
    const onWritten = vi.fn();
    const afterDrain = vi.fn().mockRejectedValue(new Error('not ours'));
    await drain({ onWritten, afterDrain });
    expect(lists()).toEqual({ 1: 'last a', 2: 'late', pool: 'chat loose', windowless: '' });
    expect(events.sort()).toEqual(['activity_attribution_missing 2', 'activity_skipped windowless']);
    expect(onWritten.mock.calls.map(([row]) => [row.id, row.description]).sort()).toEqual(
      ['1', '2', 'pool', 'windowless'].map((id) => [id, '']),
    );
    expect(afterDrain.mock.calls).toEqual([['ann']]);
  });

  const many = (count: number) =>
    Array.from({ length: count }, (_, index) => aRow(`r${index}`, index, index + 1));

  it('goes on until nothing is left that became final after the longest absence', async () => {
    freeze(...many(45), aRow('old', -72 * 24 * 60, -72 * 24 * 60 + 5));
    await drain();
    expect(Object.entries(lists()).filter(([, list]) => list === null)).toEqual([['old', null]]);
  });

  it('stops at rows that cannot be written, and at a change of account', async () => {
    freeze(...many(25));
    const setBlockDescription = vi.fn(() => ({ success: false, error: 'full' }) as const);
    const selectUndescribed = store.selectUndescribed.bind(store);
    await drain({ taskEventStore: { selectUndescribed, setBlockDescription } });
    expect(setBlockDescription).toHaveBeenCalledTimes(20);
    expect(events.filter((event) => event.startsWith('activity_write_failed'))).toHaveLength(20);
    let asked = 0;
    events = [];
    await drain({
      currentUserId: () => (asked++ < 6 ? 'ann' : 'ben'),
      logger: { log: ({ evt }) => events.push(evt) },
    });
    expect(Object.values(lists()).filter((list) => list !== null)).toHaveLength(3);
    expect(events.at(-1)).toBe('activity_drain_abandoned');
  });

  it('tells of a store that fails and still starts what follows', async () => {
    store.close();
    const afterDrain = vi.fn();
    await drain({ afterDrain });
    expect([events, afterDrain.mock.calls.length]).toEqual([['activity_drain_error '], 1]);
  });
});
