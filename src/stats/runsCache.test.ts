import { expect, it, vi } from 'vitest';
import type { RunRow } from './collapseToRuns.ts';
import { DayRunsMemo, dayFingerprint, FINGERPRINT_FIELDS } from './runsCache.ts';

const aRow = (id: string, more: RunRow = {}): RunRow => ({ id, title: 'Plan', active_seconds: 60, ...more });

it('computes a day again only when a field that matters has changed', () => {
  const memo = new DayRunsMemo<number>();
  let times = 0;
  const read = (...rows: RunRow[]) => memo.resolve('day', rows, () => ++times);
  expect([read(aRow('a'), aRow('b')), read(aRow('b'), aRow('a', { evidence: 'x' } as RunRow))]).toEqual([
    1, 1,
  ]);
  for (const field of FINGERPRINT_FIELDS) read(aRow('a', { [field]: 'changed' }), aRow('b'));
  expect([times, memo.size]).toEqual([1 + FINGERPRINT_FIELDS.length, 1]);
});

it('tells rows apart by their content alone', () => {
  expect(dayFingerprint([])).toBe('0|');
  const [list, text] = [['a', 'b'], 'a\u0003b'].map((surfaces) => dayFingerprint([aRow('a', { surfaces })]));
  expect(list).toBe(text);
  expect(dayFingerprint([aRow('a', { title: 'x,y' })])).not.toBe(
    dayFingerprint([aRow('a,x', { title: 'y' })]),
  );
});

it('forgets the day that was read longest ago, and nothing when a computation fails', () => {
  const memo = new DayRunsMemo<string>({ maxEntries: 2 });
  const compute = vi.fn((value: string) => value);
  const read = (key: string) => memo.resolve(key, [], () => compute(key));
  for (const key of ['A', 'B', 'A', 'C', 'A', 'B']) read(key);
  expect(compute.mock.calls.flat().join('')).toBe('ABCB');
  const fail = () => {
    throw new Error('failed');
  };
  expect(() => memo.resolve('B', [aRow('a')], fail)).toThrow('failed');
  expect([read('B'), compute.mock.calls.length]).toEqual(['B', 4]);
});
