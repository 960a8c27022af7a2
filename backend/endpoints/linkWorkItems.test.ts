import { expect, it } from 'vitest';
import { chooseItem } from './linkWorkItems.ts';

const ITEMS = [
  { ref: 'invoices', key: 'BIL-14', title: 'Invoices in three currencies', digest: 'Billing converts each.' },
  {
    ref: 'tokens',
    key: 'acme/webapp#398',
    title: 'Rotate refresh tokens at sign-in',
    digest: 'In the webapp.',
  },
];

it.each([
  ['words of a file and its project', [{ title: 'currency.ts — billing' }], 'invoices'],
  ['the parts of a name', [{ title: 'signIn.ts — webapp' }], 'tokens'],
  ['a key, ahead of words', [{ title: 'Refresh tokens', url: 'https://tracker.example/bil-14' }], 'invoices'],
  ["an issue's address", [{ url: 'https://host.example/acme/webapp/issues/398' }], 'tokens'],
  ['nothing by a longer key', [{ title: 'BIL-142' }], null],
  ['nothing by one word', [{ title: 'The webapp channel' }], null],
  ['nothing by a short look', [{ title: 'BIL-14', seconds: 20 }, { title: 'Inbox' }], null],
])('links %s', (_case, visits, ref) => {
  const activity = visits.map((visit) => ({ url: '', title: '', seconds: 600, ...visit }));
  expect(
    chooseItem({ group_id: 's', blocks: [{ title: 'Work', active_seconds: 600, activity }] }, ITEMS),
  ).toBe(ref);
});
