import { expect, it } from 'vitest';
import { buildPool, poolHash, poolOf } from './candidatePool.ts';
import { anItem } from './testing/fixtures.ts';
import type { Ticket } from './ticket.ts';

const refsOf = (items: readonly Ticket[]) => items.map(({ ref }) => ref);
const snapshot = (source: string, count: number, fromMs: number) => ({
  source,
  items: Array.from({ length: count }, (_, index) =>
    anItem(`${source}${index}`, { updated_at: fromMs + index }),
  ),
});

it('holds open items that say enough, the newest first', () => {
  const items = [
    anItem('b'),
    anItem('a'),
    anItem('new', { updated_at: 5 }),
    anItem('done', { status_cat: 'done' }),
    anItem('four words', { digest: '' }),
    anItem('blank', { digest: '', title: '  ' }),
  ];
  expect(refsOf(buildPool([null, { source: 's', items }]))).toEqual(['new', 'a', 'b']);
  expect(refsOf(buildPool([{ source: 's', items }], 30, { s: 3 }))).toEqual(['new', 'a', 'b', 'four words']);
});

it('lets the sources take turns in a request, and knows every open item beside it', () => {
  const [busy, quiet] = [snapshot('a', 40, 1000), snapshot('b', 5, 0)];
  const pool = poolOf('ada', [busy, quiet], {});
  expect(pool.items).toEqual([...busy.items.slice(15).reverse(), ...quiet.items.toReversed()]);
  expect([pool.byRef.size, pool.hash]).toEqual([45, poolHash([...quiet.items, ...busy.items])]);
});

it('has a hash that moves only with the set of items', () => {
  const hash = poolHash([anItem('a'), anItem('b')]);
  expect(hash).toBe('7e18f737311b2dc3');
  expect(poolHash([anItem('b', { title: 'Reworded' }), anItem('a')])).toBe(hash);
  expect(poolHash([anItem('a')])).not.toBe(hash);
  expect(poolHash([])).toBe('');
});
