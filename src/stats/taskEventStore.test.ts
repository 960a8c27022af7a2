import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { shiftDateKey } from '@workmosaic/shared';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { type SqliteDatabase, sqliteEngine } from '../storage/sqliteEngine.ts';
import { failReads } from '../storage/testing/failReads.ts';
import { NO_BLOCK_LABEL } from './doneDay.ts';
import type { NewTaskEventRow } from './taskEventRows.ts';
import { TaskEventStore } from './taskEventStore.ts';

const DB = sqliteEngine()!;
const USER = 'user-1';
const NINE = Date.parse('2026-03-10T09:00:00.000Z');
const MINUTE = 60_000;
const HOUR = 60 * MINUTE;

let folder: string;
let store: TaskEventStore;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'task-events-'));
  store = new TaskEventStore({ userDataDir: folder });
});

afterEach(() => {
  store.close();
  rmSync(folder, { recursive: true, force: true });
});

/** A row that begins `minute` minutes after nine. */
function aRow(id: string, minute = 0, more: Partial<NewTaskEventRow> = {}): NewTaskEventRow {
  const startMs = NINE + minute * MINUTE;
  return {
    id,
    user_id: USER,
    occurred_at: new Date(startMs).toISOString(),
    title: `Task ${id}`,
    active_seconds: 300,
    duration_minutes: 5,
    source: 'inferred',
    inference_window: `[${new Date(startMs).toISOString()},${new Date(startMs + 10 * MINUTE).toISOString()})`,
    session_id: `session-${id}`,
    local_date: '2026-03-10',
    surfaces: ['docs.example.com'],
    ...more,
  };
}

function stored(userId = USER) {
  const { data, error } = store.selectRange({ userId, fromIso: '2000', toIso: '9999' });
  expect(error).toBeNull();
  return data.reverse();
}

const tiers = () => Object.fromEntries(stored().map(({ id, settled }) => [id, settled]));

describe('a timeline sync', () => {
  it('freezes rows, replaces the tail and lets frozen rows keep their ids', () => {
    store.seedWatermark(USER, NINE);
    store.syncTimeline({ userId: 'other', tailRows: [aRow('theirs')] });
    store.syncTimeline({ userId: USER, freezeRows: [aRow('a')], tailRows: [aRow('b', 10), aRow('c', 20)] });
    const second = store.syncTimeline({
      userId: USER,
      freezeRows: [aRow('a', 0, { title: 'changed' }), aRow('b', 10)],
      tailRows: [aRow('a', 0, { title: 'changed' }), aRow('d', 30)],
      watermarkMs: NINE + 20 * MINUTE,
    });
    expect(second).toEqual({ success: true, freezeInserted: ['b'], watermarkAdvanced: true });
    expect(tiers()).toEqual({ a: 1, b: 1, d: 0 });
    expect(stored()[0]).toMatchObject({ title: 'Task a', surfaces: ['docs.example.com'], activity: null });
    expect(store.selectTail({ userId: USER }).data.map(({ id }) => id)).toEqual(['d']);
    expect(stored('other')).toHaveLength(1);
    expect(store.syncTimeline({ userId: USER })).toMatchObject({
      freezeInserted: [],
      watermarkAdvanced: false,
    });
    expect(tiers()).toEqual({ a: 1, b: 1 });
  });

  it('changes nothing when one row is refused or the disk is full', () => {
    store.seedWatermark(USER, NINE);
    store.syncTimeline({ userId: USER, tailRows: [aRow('before')] });
    const bad = { userId: USER, freezeRows: [aRow('a')], watermarkMs: NINE + HOUR };
    const untitled = aRow('b', 10, { title: undefined });
    expect(store.syncTimeline({ ...bad, tailRows: [untitled] })).toMatchObject({ success: false });
    expect(tiers()).toEqual({ before: 0 });

    store.withHandle((db) => db.pragma(`max_page_count = ${db.pragma('page_count', { simple: true })}`));
    const many = Array.from({ length: 500 }, (_, index) => aRow(`row-${index}`, index));
    const full = store.syncTimeline({ ...bad, tailRows: many });
    expect(full).toEqual({ success: false, error: 'database or disk is full' });
    expect(tiers()).toEqual({ before: 0 });
    expect(store.getWatermark(USER)).toBe(NINE);

    store.withHandle((db) => db.pragma('max_page_count = 100000'));
    expect(store.syncTimeline({ ...bad, tailRows: many })).toMatchObject({ freezeInserted: ['a'] });
  });

  it('only ever raises the watermark', () => {
    const sync = (watermarkMs: number | null) => store.syncTimeline({ userId: USER, watermarkMs });
    expect(sync(NINE)).toMatchObject({ watermarkAdvanced: false });
    expect(store.getWatermark(USER)).toBeNull();
    store.seedWatermark(USER, NINE);
    store.seedWatermark(USER, NINE + HOUR);
    expect(store.getWatermark(USER)).toBe(NINE);
    for (const [proposed, advanced] of [
      [NINE, false],
      [NINE + 1, true],
      [NINE - HOUR, false],
      [Number.NaN, false],
    ] as const) {
      expect(sync(proposed)).toMatchObject({ success: true, watermarkAdvanced: advanced });
    }
    store.raiseWatermark(USER, NINE);
    expect(store.getWatermark(USER)).toBe(NINE + 1);
    expect(store.raiseWatermark(USER, Number.NaN)).toEqual({ success: false, error: 'bad_args' });
  });

  it('keeps a rename through every later sync', () => {
    store.syncTimeline({ userId: USER, freezeRows: [aRow('a')], tailRows: [aRow('tail', 10)] });
    store.insert(aRow('own', 20, { source: 'user' }));
    store.insert(aRow('theirs', 20, { user_id: 'other' }));
    const ids = ['a', 'tail', 'own', 'theirs'];
    expect(store.renameRows({ userId: USER, ids, title: ' Budget ' })).toEqual({ success: true, changed: 1 });
    expect(store.renameRows({ userId: USER, ids, title: '  ' })).toEqual({
      success: false,
      error: 'bad_args',
    });
    store.syncTimeline({ userId: USER, freezeRows: [aRow('a')], tailRows: [aRow('a')] });
    expect(stored()[0].title).toBe('Budget');
  });

  it.each(['Mixed', 'Mostly chat'])('keeps a renamed row “%s” a pool', (title) => {
    store.syncTimeline({ userId: USER, freezeRows: [aRow('a', 0, { title })] });
    store.renameRows({ userId: USER, ids: ['a'], title: 'Budget' });
    expect(stored()[0].title).toBe('Mostly Budget');
  });
});

describe('a watermark ahead of the clock', () => {
  it.each([
    { case: 'one that is reached stays', aheadMs: 0, frozen: [], expected: 0 },
    {
      case: 'without history it goes back ten minutes',
      aheadMs: MINUTE,
      frozen: [],
      expected: -10 * MINUTE,
    },
    {
      case: 'else to the newest frozen end that has passed',
      aheadMs: 900 * HOUR,
      frozen: [aRow('a', -60), aRow('b', -40), aRow('running', -5), aRow('future', 800 * 60)],
      expected: -30 * MINUTE,
    },
  ])('$case', ({ aheadMs, frozen, expected }) => {
    store.syncTimeline({ userId: USER, freezeRows: frozen });
    store.seedWatermark(USER, NINE + aheadMs);
    expect(store.setBackWatermark(USER, NINE)).toMatchObject({ success: true, watermarkMs: NINE + expected });
    expect(store.getWatermark(USER)).toBe(NINE + expected);
  });

  it('is not taken for none where it can’t be read for a moment', () => {
    store.seedWatermark(USER, NINE);
    failReads(/FROM timeline_watermark/);
    expect(store.setBackWatermark(USER, NINE)).toMatchObject({ success: false });
    expect(store.setBackWatermark(USER, NINE)).toMatchObject({ success: true, watermarkMs: NINE });
  });
});

it('tells when the newest frozen row ended', () => {
  expect(store.latestSettledEndMs(USER)).toBeNull();
  store.insert(aRow('a', 0, { inference_window: null, duration_minutes: 45 }));
  expect(store.latestSettledEndMs(USER)).toBe(NINE + 45 * MINUTE);
  store.insert(aRow('b', 60));
  store.syncTimeline({ userId: USER, tailRows: [aRow('tail', 90)] });
  expect(store.latestSettledEndMs(USER)).toBe(NINE + 70 * MINUTE);
});

it('annotates a frozen row once', () => {
  const rows = Array.from({ length: 25 }, (_, index) => aRow(`r${index}`, index));
  store.syncTimeline({ userId: USER, freezeRows: rows, tailRows: [aRow('tail', 99)] });
  store.insert(aRow('own', 98, { source: 'user' }));
  const waiting = store.selectUndescribed({ userId: USER }).data;
  expect(waiting.map(({ id }) => id)).toEqual(rows.slice(0, 20).map(({ id }) => id));
  const activity = [{ url: 'https://docs.example.com/plan', title: 'Plan', seconds: 300 }];
  const describe = (id: string) => store.setBlockDescription({ id, description: '', activity });
  expect(
    [describe('r0'), describe('r0'), describe('tail')].map((result) => 'changed' in result && result.changed),
  ).toEqual([1, 0, 0]);
  expect(stored()[0]).toMatchObject({ description: '', activity });
});

it('deletes only what may be deleted', () => {
  store.syncTimeline({ userId: USER, freezeRows: [aRow('a'), aRow('b', 1, { local_date: '2026-03-11' })] });
  store.insert(aRow('own', 2, { source: 'user' }));
  store.insert(aRow('foreign', 3, { source: 'user', user_id: 'other' }));
  const result = store.deleteUserRows({ userId: USER, ids: ['a', 'own', 'foreign', 'unknown'] });
  expect(result).toMatchObject({ success: true, rows: [{ id: 'own', surfaces: ['docs.example.com'] }] });
  expect(store.deleteForUserDates(USER, [])).toEqual({ success: false, error: 'bad_args' });
  store.deleteForUserDates(USER, ['2026-03-11']);
  expect(stored().map(({ id }) => id)).toEqual(['a']);
});

it('reads by the bounds it names', () => {
  const rows = [aRow('a', 0), aRow('b', 10), aRow('c', 20, { local_date: '2026-03-11' })];
  store.syncTimeline({ userId: USER, freezeRows: rows.slice(0, 2), tailRows: rows.slice(2) });
  store.insert(aRow('goal', 30, { local_date: null, source: 'user' }));
  const [fromIso, , toIso] = rows.map(({ occurred_at }) => occurred_at);
  const ids = ({ data }: { data: { id: string }[] }) => data.map(({ id }) => id).join('');
  expect(ids(store.selectRange({ userId: USER, fromIso, toIso }))).toBe('ba');
  expect(ids(store.selectPage({ userId: USER, beforeIso: toIso, limit: 1 }))).toBe('b');
  expect(ids(store.selectHotWindow({ userId: USER, sinceIso: toIso }))).toBe('goalc');
  expect(ids(store.selectSettledSince({ userId: USER, sinceIso: fromIso }))).toBe('ab');
  expect(ids(store.selectByIds({ userId: USER, ids: ['c', 'a'] }))).toBe('ac');
  const days = { userId: USER, fromDate: '2026-03-10', toDate: '2026-03-11' };
  expect(ids(store.selectLocalDateRange(days))).toBe('abc');
  expect(store.countByLocalDate({ userId: USER, days: 1 })).toEqual({
    data: new Map([['2026-03-11', 1]]),
    unsettled: new Map([['2026-03-11', 1]]),
    error: null,
  });
});

describe('days', () => {
  const day = { userId: USER, localDate: '2026-03-10' };

  it('keeps named stretches apart from the completion of the day', () => {
    store.markDoneDay(USER, day.localDate, '2026-03-11T01:00:00.000Z');
    store.markDoneDay(USER, day.localDate, '2026-03-12T01:00:00.000Z');
    expect(store.getDayEdit(day)).toBeNull();
    const groups = [{ name: 'Planning', rowIds: ['a', 'b'], userNamed: true }];
    expect(store.setDayEdit({ ...day, groups })).toEqual({ success: true });
    expect(store.getDayEdit(day)).toEqual({ groups, updated_at: expect.any(String) });
    const range = { userId: USER, fromDate: '2026-03-01', toDate: '2026-03-31' };
    expect(store.getDayEdits(range)).toEqual(new Map([[day.localDate, groups]]));
    const completed = store.withHandle((db) =>
      db.prepare('SELECT done_completed_at FROM days').pluck().all(),
    );
    expect(completed).toMatchObject({ data: ['2026-03-11T01:00:00.000Z'] });
  });

  it('hands on outcomes without what was typed', () => {
    const evidence = [
      { time: '10:30', text: 'secret words', surface_type: 'web', surface_identity: 'https://example.com/' },
      null,
      { time: '09:15', kind: 'push', url: 'https://git.example.com/team/site/commit/1' },
      { time: 'later' },
    ];
    store.withHandle((db) => {
      const insert = db.prepare('INSERT INTO done_entries VALUES (?, ?, ?, ?, ?, ?, ?, ?)');
      insert.run(
        USER,
        day.localDate,
        's1',
        'e1',
        'Site',
        'shipped',
        'Site is live',
        JSON.stringify(evidence),
      );
      insert.run(USER, day.localDate, 's2', 'e2', '(no thread)', 'note', 'Called Ann', 'damaged');
    });
    expect(store.selectDoneEntries(USER, day.localDate)[1]).toEqual({
      session_id: 's2',
      thread_label: '(no thread)',
      kind: 'note',
      title: 'Called Ann',
      evidence: [],
    });
    const done = store.getDayDone(day);
    expect(JSON.stringify(done)).not.toContain('secret words');
    expect(done).toMatchObject({
      ready: false,
      entries: [
        { thread: 'Site', at: '10:30', link: 'https://git.example.com/team/site/commit/1' },
        { thread: '', at: '', places: [] },
      ],
    });
  });

  it('lists what got done under the new name of its task, unless another took more of its time', () => {
    const ofSession = { session_id: 's1', local_date: day.localDate };
    store.insert(aRow('a', 0, { ...ofSession, title: 'Site', active_seconds: 900 }));
    store.insert(aRow('b', 30, { ...ofSession, title: 'Site', active_seconds: 300 }));
    store.withHandle((db) =>
      db
        .prepare("INSERT INTO done_entries VALUES (?, ?, 's1', 'e1', 'Site', 'done', 'Site is live', '[]')")
        .run(USER, day.localDate),
    );
    const threads = ['b', 'a'].map((id) => {
      store.renameRows({ userId: USER, ids: [id], title: 'Launch' });
      return store.selectDoneEntries(USER, day.localDate)[0].thread_label;
    });
    expect(threads).toEqual(['Site', 'Launch']);
  });

  it('lists a push under the new name of the task of the days before that led to it', () => {
    store.insert(aRow('a', 0, { session_id: 's1', local_date: day.localDate, title: 'Site' }));
    const lists = [1, 2, 3, 4].map((later) => [
      shiftDateKey(day.localDate, later),
      later === 2 ? NO_BLOCK_LABEL : 'Site',
    ]);
    store.withHandle((db) => {
      const insert = db.prepare(
        "INSERT INTO done_entries VALUES (?, ?, 's1', 'e', ?, 'done', 'Site is live', '[]')",
      );
      for (const [date, label] of lists) insert.run(USER, date, label);
    });
    store.renameRows({ userId: USER, ids: ['a'], title: 'Launch' });
    const labels = lists.map(([date]) => store.selectDoneEntries(USER, date)[0].thread_label);
    expect(labels).toEqual(['Launch', NO_BLOCK_LABEL, 'Launch', 'Site']);
  });

  it('erases an account whole, or not at all', () => {
    store.seedWatermark(USER, NINE);
    store.insert(aRow('a'));
    store.setDayEdit({ ...day, groups: [] });
    store.withHandle((db) =>
      db.exec("CREATE TRIGGER keep BEFORE DELETE ON days BEGIN SELECT RAISE(ABORT, 'no'); END"),
    );
    expect(store.deleteForUser(USER)).toEqual({ success: false, error: 'no' });
    expect(stored()).toHaveLength(1);
    store.withHandle((db) => db.exec('DROP TRIGGER keep'));
    expect(store.deleteForUser(USER)).toEqual({ success: true });
    expect(stored()).toHaveLength(0);
    expect(store.getDayEdit(day)).toBeNull();
    expect(store.getWatermark(USER)).toBe(NINE);
  });
});

describe('a file of an older version', () => {
  const oldest = `CREATE TABLE task_events (id TEXT PRIMARY KEY, user_id TEXT NOT NULL, occurred_at TEXT NOT NULL,
    title TEXT NOT NULL, duration_minutes INTEGER, source TEXT NOT NULL, inference_window TEXT, session_id TEXT,
    local_date TEXT, surfaces TEXT)`;
  const later = ['evidence TEXT', 'settled INTEGER NOT NULL DEFAULT 1', 'description TEXT', 'activity TEXT'];

  const reopen = (prepare: (db: SqliteDatabase) => void) => {
    store.close();
    rmSync(store.filePath);
    const db = new DB(store.filePath);
    prepare(db);
    db.close();
    store = new TaskEventStore({ userDataDir: folder });
  };

  it.each([0, 1, 2, 3, 4])('opens with its rows when it has %i of the later columns', (count) => {
    reopen((db) => {
      db.exec(oldest);
      for (const column of later.slice(0, count)) db.exec(`ALTER TABLE task_events ADD COLUMN ${column}`);
      db.exec(`INSERT INTO task_events (id, user_id, occurred_at, title, source, duration_minutes)
        VALUES ('old', '${USER}', '2025-01-01T09:00:00.000Z', 'Old work', 'inferred', 30)`);
      db.exec('CREATE TABLE row_actions (text TEXT); CREATE TABLE items (text TEXT)');
    });
    expect(stored()).toMatchObject([{ id: 'old', settled: 1, active_seconds: null, activity: null }]);
    expect(store.syncTimeline({ userId: USER, tailRows: [aRow('new')] })).toMatchObject({ success: true });
    const names = store.withHandle((db) => db.prepare('SELECT name FROM sqlite_schema').pluck().all());
    expect(names).toMatchObject({
      data: expect.arrayContaining([
        'task_events_user_settled_idx',
        'work_item_links',
        'work_item_judgments',
      ]),
    });
    expect(names).not.toMatchObject({ data: expect.arrayContaining(['row_actions']) });
  });

  const dayTables = `
    CREATE TABLE day_edits (user_id TEXT, local_date TEXT, "groups" TEXT, updated_at TEXT);
    CREATE TABLE done_days (user_id TEXT, local_date TEXT, completed_at TEXT);
    INSERT INTO day_edits VALUES ('${USER}', '2026-03-09', '["old"]', 't1'), ('${USER}', '2026-03-10', '["old"]', 't1');
    INSERT INTO done_days VALUES ('${USER}', '2026-03-10', 't2');`;

  it('moves the older day tables over without touching what is newer', () => {
    store.setDayEdit({ userId: USER, localDate: '2026-03-10', groups: [] });
    store.withHandle((db) => db.exec(dayTables));
    store.close();
    store = new TaskEventStore({ userDataDir: folder });
    const edits = store.getDayEdits({ userId: USER, fromDate: '2026', toDate: '2027' });
    expect(edits).toEqual(
      new Map<string, unknown>([
        ['2026-03-09', ['old']],
        ['2026-03-10', []],
      ]),
    );
    expect(store.getDayDone({ userId: USER, localDate: '2026-03-10' })).toEqual({ ready: true, entries: [] });
  });

  it('opens although the day tables cannot be moved, and keeps them for the next start', () => {
    store.withHandle((db) => {
      db.exec(dayTables);
      db.exec('ALTER TABLE done_days RENAME COLUMN completed_at TO unknown');
    });
    store.close();
    store = new TaskEventStore({ userDataDir: folder });
    expect(store.isOpen()).toBe(true);
    expect(
      store.withHandle((db) => db.prepare('SELECT COUNT(*) FROM day_edits').pluck().get()),
    ).toMatchObject({ data: 2 });
  });
});

describe('without an open file', () => {
  const readers = (closedStore: TaskEventStore) => [
    closedStore.selectTail({ userId: USER }).error,
    closedStore.countByLocalDate({ userId: USER }).error,
  ];

  it('never passes for an empty day when there is no engine', () => {
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
    const degraded = new TaskEventStore({ userDataDir: folder, engine: null });
    expect(warn).toHaveBeenCalledOnce();
    expect(degraded.health()).toEqual({ ok: false, degraded: null, recoveredAfter: null });
    expect(readers(degraded)).toEqual([{ message: 'sqlite_unavailable' }, { message: 'sqlite_unavailable' }]);
    expect(degraded.insert(aRow('a'))).toEqual({ success: false, error: 'sqlite_unavailable' });
    expect(degraded.withHandle(() => 1)).toEqual({ success: false, error: 'sqlite_unavailable' });
  });

  it('never passes for an empty day once it was closed', () => {
    store.close();
    store.close();
    expect(readers(store)).toEqual([{ message: 'sqlite_closed' }, { message: 'sqlite_closed' }]);
    expect(store.withHandle(() => 1)).toEqual({ success: false, error: 'sqlite_closed' });
    expect([store.isOpen(), store.checkpoint(), store.getWatermark(USER)]).toEqual([false, null, null]);
  });
});

it('undoes what a borrower of the handle left half done', () => {
  const result = store.withHandle((db) => {
    db.exec('BEGIN');
    db.exec(`INSERT INTO timeline_watermark VALUES ('${USER}', 1)`);
    throw new Error('failed half-way');
  });
  expect(result).toEqual({ success: false, error: 'failed half-way' });
  expect(store.getWatermark(USER)).toBeNull();
  expect(store.withHandle((db) => void db.exec('BEGIN'))).toMatchObject({ success: false });
  store.syncTimeline({ userId: USER, freezeRows: [aRow('a')] });
  const other = new DB(store.filePath, { readonly: true });
  expect(other.prepare('SELECT COUNT(*) FROM task_events').pluck().get()).toBe(1);
  other.close();
});
