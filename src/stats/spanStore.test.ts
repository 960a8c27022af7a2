import { appendFileSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { isPrivate } from '../utils/testing/isPrivate.ts';
import { type Span, SpanStore } from './spanStore.ts';

const NOON = Date.parse('2026-03-10T12:00:00.000Z');

let folder: string;
let store: SpanStore;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'spans-'));
  store = new SpanStore({ userDataDir: folder });
});

afterEach(() => rmSync(folder, { recursive: true, force: true }));

function aSpan(span_id: string, more: Partial<Span> = {}): Span {
  return {
    span_id,
    user_id: 'ann',
    session_id: null,
    local_date: '2026-03-10',
    surface_type: 'app',
    surface_identity: 'app:Xcode',
    app: 'Xcode',
    tab_id: null,
    surface_title: 'Login.swift — größer',
    surface_text: null,
    first_opened_at: NOON,
    last_active_at: NOON + 60_000,
    active_seconds: 60,
    promoted: false,
    ...more,
  };
}

const idsOf = (spans: readonly Span[]) => spans.map(({ span_id }) => span_id);
const afterRestart = () => new SpanStore({ userDataDir: folder });

it('is empty before the first span', async () => {
  await store.warm();
  expect([store.readAll(), store.spansInWindow({}), store.readAttributions().size]).toEqual([[], [], 0]);
  await store.seedDiagCounters({ todayLocalDate: '2026-03-10' });
  expect(store.diagCounters()).toEqual({ spansToday: 0, attributionsToday: 0 });
});

it('keeps spans in the order in which they closed and the latest task of each', async () => {
  const closed = [aSpan('b', { coding: false }), aSpan('a', { first_opened_at: NOON - 1 })];
  await Promise.all(closed.map((span) => store.append(span)));
  expect(store.readAll()).toEqual(closed);
  await store.appendAttributions([
    { span_id: 'a', session_id: 's1' },
    { span_id: 'b', session_id: '' },
    { span_id: '', session_id: 's1' },
  ]);
  expect(store.readAttributions()).toEqual(new Map([['a', 's1']]));
  await store.appendAttributions([{ span_id: 'a', session_id: 's2' }]);
  expect(store.readAttributions()).toEqual(new Map([['a', 's2']]));
  expect(store.diagCounters()).toEqual({ spansToday: 2, attributionsToday: 2 });
  expect(afterRestart().readAll()).toEqual(closed);
  expect(isPrivate(store.filePath)).toBe(true);
});

it('loses no line to the half one that a crash left', async () => {
  await store.append(aSpan('before'));
  await store.appendAttributions([{ span_id: 'before', session_id: 's' }]);
  for (const file of [store.filePath, store.attrFilePath]) {
    appendFileSync(file, readFileSync(file).subarray(0, 30));
  }
  for (const next of ['first', 'second']) {
    store = afterRestart();
    await store.warm();
    await store.append(aSpan(next));
    await store.appendAttributions([{ span_id: next, session_id: 's' }]);
  }
  const expected = ['before', 'first', 'second'];
  expect(idsOf(store.readAll())).toEqual(expected);
  expect([...store.readAttributions().keys()]).toEqual(expected);
});

it('writes what a full disk refused as soon as there is room, without a torn or doubled line', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  await store.append(aSpan('before'));
  const file = await open(store.filePath, 'r');
  const proto = Object.getPrototypeOf(file);
  await file.close();
  const write = proto.write;
  const full = vi.spyOn(proto, 'write').mockRejectedValue(new Error('ENOSPC: no space left on device'));
  full.mockImplementationOnce(function (this: unknown, bytes) {
    return write.call(this, (bytes as Buffer).subarray(0, 25));
  });
  await store.append(aSpan('cut'));
  await store.append(aSpan('refused'));
  expect(idsOf(afterRestart().readAll())).toEqual(['before']);
  expect(store.diagCounters().spansToday).toBe(1);
  expect(warn).toHaveBeenCalledWith('[SpanStore] append failed:', expect.stringContaining('ENOSPC'));
  full.mockRestore();
  store.retryWrites();
  await vi.waitUntil(() => store.unwritten().length === 0, { timeout: 15_000 });
  expect(idsOf(afterRestart().readAll())).toEqual(['before', 'cut', 'refused']);
  await store.append(aSpan('after'));
  const expected = ['before', 'cut', 'refused', 'after'];
  expect([idsOf(store.readAll()), idsOf(afterRestart().readAll())]).toEqual([expected, expected]);
  expect(store.diagCounters().spansToday).toBe(4);
});

it('never shows a span twice, however reads, appends and damage interleave', async () => {
  let seed = 7;
  const below = (limit: number) => {
    seed = (seed * 48_271) % 2_147_483_647;
    return seed % limit;
  };
  for (let round = 0; round < 40; round++) {
    const pending: Promise<unknown>[] = [];
    const expected = idsOf(store.readAll());
    for (let step = 0; step < 30; step++) {
      const id = `${round}-${step}`;
      const action = below(6);
      if (action <= 1) {
        expected.push(id);
        pending.push(store.append(aSpan(id, { surface_text: 'ä'.repeat(below(4000)) })));
      } else if (action === 2) pending.push(store.warm());
      else if (action === 3) store.readAll();
      else if (action === 4) await pending[below(pending.length + 1)];
      else await new Promise(setImmediate);
    }
    await Promise.all(pending);
    expect(idsOf(store.readAll())).toEqual(expected);
    if (round % 10 === 9) {
      appendFileSync(store.filePath, Buffer.from([0xff, 0xfe, 0x7b, 0x0a, 0x0a]));
      store = afterRestart();
    }
  }
});

describe('after a year', () => {
  const DAY = 86_400_000;
  const dayOf = (day: number) => new Date(NOON + day * DAY).toISOString().slice(0, 10);
  const spansOfDay = (day: number) =>
    Array.from({ length: 50 }, (_, index) =>
      aSpan(`${day}:${index}`, {
        local_date: dayOf(day),
        surface_text: 'x'.repeat(800),
        first_opened_at: NOON + day * DAY + index * 60_000,
        last_active_at: NOON + day * DAY + index * 60_000 + 50_000,
      }),
    );
  const lineOf = (record: object) => `${JSON.stringify(record)}\n`;

  beforeEach(() => {
    for (let recorded = 0; recorded < 250; recorded++) {
      // For three days, the computer’s clock was months behind.
      const day = recorded >= 124 && recorded < 127 ? recorded - 200 : recorded;
      appendFileSync(store.filePath, spansOfDay(day).map(lineOf).join(''));
      const threads = spansOfDay(day).map(({ span_id }) => ({ span_id, session_id: `s${span_id}`, ts: 1 }));
      appendFileSync(store.attrFilePath, threads.map(lineOf).join(''));
    }
  });

  const sessionsOf = (spans: readonly Span[]) => {
    const sessions = store.readAttributions();
    return new Set(spans.map(({ span_id }) => sessions.get(span_id) === `s${span_id}`));
  };

  it('holds the last days alone, and finds every other when it is asked for', async () => {
    await store.warm();
    const kept = store.readAll(NOON + 235 * DAY);
    expect(kept.length).toBeLessThan(30 * 50);
    expect(new Set(idsOf(kept)).size).toBe(kept.length);
    expect(idsOf(kept)).toEqual(expect.arrayContaining(idsOf(spansOfDay(235))));
    expect(sessionsOf(kept)).toEqual(new Set([true]));

    const window = { fromMs: NOON + 20 * DAY, toMs: NOON + 20.9 * DAY };
    await store.warm(window);
    expect(idsOf(store.spansInWindow(window))).toEqual(idsOf(spansOfDay(20)));
    expect(sessionsOf(spansOfDay(20))).toEqual(new Set([true]));
    expect(store.readAll(NOON + 235 * DAY)).toBe(kept);

    // Without the reading ahead it takes longer, and everything is in memory until the next visit ends.
    const other = { fromMs: NOON + 30 * DAY, toMs: NOON + 30.9 * DAY };
    expect(idsOf(store.spansInWindow(other))).toEqual(idsOf(spansOfDay(30)));
    expect(sessionsOf(spansOfDay(30))).toEqual(new Set([true]));
    await store.append(spansOfDay(250)[0]);
    const [newest, all] = [store.readAll(NOON + 235 * DAY), store.readAll().length];
    expect(newest.length).toBeLessThan(30 * 50);
    expect(sessionsOf(spansOfDay(240))).toEqual(new Set([true]));
    expect(all).toBe(250 * 50 + 1);
    expect(sessionsOf(spansOfDay(3))).toEqual(new Set([true]));
    const each: string[] = [];
    for await (const { span_id } of store.eachSpan()) each.push(span_id);
    expect(each).toEqual(idsOf(store.readAll()));
  });
});

it('answers with nothing when a file cannot be read', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  mkdirSync(store.filePath);
  expect(store.readAll()).toEqual([]);
  await store.warm();
  await store.append(aSpan('lost'));
  expect(warn.mock.calls.map(([what]) => what)).toEqual([
    '[SpanStore] read failed:',
    '[SpanStore] async read failed:',
    '[SpanStore] append failed:',
  ]);
  const cyclic = aSpan('cyclic') as Span & { self?: unknown };
  cyclic.self = cyclic;
  await store.append(cyclic);
  expect(warn).toHaveBeenLastCalledWith('[SpanStore] serialize failed:', expect.any(String));
});

describe('queries', () => {
  beforeEach(async () => {
    const at = (from: number, to: number) => ({ first_opened_at: NOON + from, last_active_at: NOON + to });
    await store.append(aSpan('a', at(0, 100)));
    await store.append(aSpan('b', { ...at(100, 200), user_id: 'ben' }));
    await store.append({ span_id: 'timeless', user_id: 'ann' } as Span);
  });

  it.each([
    { case: 'every account without a user', window: {}, expected: 'a b timeless' },
    { case: 'one account', window: { userId: 'ben' }, expected: 'b' },
    { case: 'bounds included', window: { fromMs: NOON + 100, toMs: NOON + 100 }, expected: 'a b' },
    { case: 'bounds that are no numbers', window: { fromMs: Number.NaN, toMs: 5 }, expected: 'timeless' },
    { case: 'after the end', window: { fromMs: NOON + 201 }, expected: '' },
  ])('spansInWindow: $case', ({ window, expected }) => {
    expect(idsOf(store.spansInWindow(window)).join(' ')).toBe(expected);
  });

  it('finds recent spans and counts the day’s', async () => {
    expect(idsOf(store.recentSpans(NOON + 250, 100))).toEqual(['b']);
    await store.appendAttributions([{ span_id: 'a', session_id: 's' }]);
    appendFileSync(store.attrFilePath, '{"span_id":"b","session_id":"s"}\n');
    const restarted = afterRestart();
    await restarted.seedDiagCounters({ todayLocalDate: '2026-03-10', dayStartMs: 1 });
    expect(restarted.diagCounters()).toEqual({ spansToday: 2, attributionsToday: 1 });
    restarted.resetDiagCounters();
    expect(restarted.diagCounters()).toEqual({ spansToday: 0, attributionsToday: 0 });
  });

  it('starts over when the ledger was replaced by a shorter one', async () => {
    store.readAll();
    rmSync(store.filePath);
    expect(store.readAll()).toEqual([]);
    await store.append(aSpan('new'));
    expect(idsOf(store.readAll())).toEqual(['new']);
    expect(existsSync(store.filePath)).toBe(true);
  });
});
