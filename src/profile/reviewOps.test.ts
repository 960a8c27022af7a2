import { expect, it } from 'vitest';
import type { ProfileEntry } from '../stats/index.ts';
import { withIds } from './digest.ts';
import { noteSeen, staleEntries } from './lastSeen.ts';
import { checkOp, type PassContext, reviewOps, toProposal } from './reviewOps.ts';

const anEntry = (id: string, kind: ProfileEntry['kind'], name: string, more = {}): ProfileEntry => {
  return {
    id,
    kind,
    name,
    text: `About ${name}`,
    added: '2026-01-01',
    lastSeen: null,
    retired: null,
    ...more,
  };
};
const aThread = (key: string, hours: number, ...days: string[]) => {
  const byDay = new Map(days.map((day) => [`2026-03-${day}`, 1]));
  return { key, sec: hours * 3600, days: byDay, labels: [], desc: 'Atlas' };
};

const entries = [
  anEntry('e1', 'workstream', 'Billing', { text: 'Invoices in three currencies for the users' }),
  anEntry('e2', 'term', 'Release train'),
  anEntry('e3', 'workstream', 'Old', { retired: '2026-02-01' }),
];
const context: PassContext = {
  ownText: 'I work with Grace-Hopper.',
  dismissed: ['term:okr', 'edit:e1:no'],
  today: '2026-03-11',
  threads: withIds('t', [
    aThread('Code · shop', 3, '08', '09', '10'),
    aThread('Docs · Atlas releasetrain', 1, '07', '08', '09'),
  ]),
  corrections: withIds('r', [{ from: 'Mixed', to: 'Shop', where: null, date: '2026-03-05', at: 1 }]),
};
const add = (kind: string, name: string, ...evidence: string[]) => ({
  op: 'add',
  kind,
  name,
  text: `New ${name}`,
  evidence,
});

it.each<[unknown, string | null]>([
  [add('workstream', 'Storefront', 't1'), null],
  [add('term', 'Atlas', 't2'), null],
  [add('workstream', 'Maps', 't2', 't2', 't2'), 'thin_evidence'],
  [add('term', 'Atlas', 't1', 'r1'), 'thin_evidence'],
  [add('term', 'Shop', 'r1', 't9'), 'unknown_evidence'],
  [add('place', 'Atlas'), 'bad_kind'],
  [add('term', 'x'.repeat(61)), 'name_length'],
  [add('term', 'O.K.R.'), 'dismissed'],
  [add('person', 'grace hopper'), 'covered'],
  [add('term', 'RELEASE train!'), 'duplicate'],
  [{ ...add('term', 'Money'), text: 'The invoices: three currencies, soon' }, 'near_duplicate'],
  [{ op: 'edit', ids: ['e3'], text: 'Back' }, 'unknown_entry'],
  [{ op: 'edit', ids: ['e2'], text: ' About  Release train' }, 'no_change'],
  [{ op: 'edit', ids: ['e1'], text: 'No!' }, 'dismissed'],
  [{ op: 'merge', ids: ['e1', 'e2'], text: 'Both' }, 'mixed_kinds'],
  [{ op: 'merge', ids: ['e1', 'e1'], text: 'Both' }, 'unknown_entry'],
  [{ op: 'retire', ids: ['e1'] }, null],
  [{ op: 'erase', text: 'All' }, 'bad_op'],
  [null, 'text_length'],
])('checks %j', (sent, reason) => {
  expect(checkOp(toProposal(sent), entries, context)).toBe(reason);
});

it('leaves no room beside a long text of the person’s', () => {
  const full = { ...context, ownText: 'x'.repeat(1990) };
  expect(checkOp(toProposal(add('term', 'Atlas', 't2')), [], full)).toBe('over_budget');
});

it('takes three operations, merges first, and never gives an id twice', () => {
  const six = [4, 5, 6, 7, 8].map((n) =>
    anEntry(`e${n}`, 'workstream', `Stream ${n}`, { lastSeen: `2026-03-0${n}` }),
  );
  const merge = { op: 'merge', ids: ['e4', 'e8'], text: 'One' };
  const ops = [add('workstream', 'Storefront', 't1'), add('workstream', 'Eighth', 't1'), merge, merge];
  const review = reviewOps(ops.map(toProposal), [...entries, ...six], context);
  expect(review.rejected.map(({ reason }) => reason)).toEqual(['over_max_ops', 'kind_full']);
  expect([3, 7, 8].map((index) => review.entries[index])).toMatchObject([
    { id: 'e4', name: 'Stream 4', text: 'One', lastSeen: '2026-03-08' },
    { id: 'e8', retired: '2026-03-11', mergedInto: 'e4' },
    { id: 'e9', name: 'Storefront' },
  ]);
});

it('dates entries by their threads, and finds those that were long neither seen nor kept', () => {
  const assignments = [null, { thread: 't1', entry: 'e3' }, { thread: 't1', entry: 'e1' }];
  const seen = noteSeen(entries, assignments, context.threads);
  expect(seen.map(({ lastSeen }) => lastSeen)).toEqual(['2026-03-10', '2026-03-09', null]);
  expect(staleEntries(seen, '2026-04-09')).toEqual([]);
  expect(staleEntries(seen, '2026-04-10')).toEqual([seen[0]]);
  expect(staleEntries([{ ...seen[0], keptAt: '2026-04-05' }, entries[1]], '2026-04-10')).toEqual([]);
});
