import { expect, it } from 'vitest';
import { commitUrlOf, placeLinkOf, workLinkOf } from './entryLinks.ts';

it.each([
  ['github/ann/site', 'abc', 'https://github.com/ann/site/commit/abc'],
  ['gitlab/team/web/site', 'abc', 'https://gitlab.com/team/web/site/-/commit/abc'],
  ['bitbucket/ann/site', 'abc', 'https://bitbucket.org/ann/site/commits/abc'],
  ['dev.azure.com/ann/web/site', 'abc', 'https://dev.azure.com/ann/web/_git/site/commit/abc'],
  ['dev.azure.com/ann/web/_git/site', 'abc', 'https://dev.azure.com/ann/web/_git/site/commit/abc'],
  ['dev.azure.com/v3/ann/web/site', 'abc', 'https://dev.azure.com/ann/web/_git/site/commit/abc'],
  ['github/ann/site', null, null],
  ['github/ann', 'abc', null],
  ['git.example.com/ann/site', 'abc', 'https://git.example.com/ann/site'],
  ['git.example.com:8443/ann/site', 'abc', null],
  ['github.com-work/ann/site', 'abc', null],
  ['git.example.com/scm/ann/site', 'abc', null],
  ['github/ann/site.wiki', 'abc', null],
  ['elsewhere/ann/site', 'abc', null],
  ['constructor/ann/site', 'abc', null],
])('a push to %s at %s is shown at %s', (repo, head, expected) => {
  expect(commitUrlOf(repo, head)).toBe(expected);
});

const DOCUMENT = 'https://docs.google.com/document/d/1a2b3c/edit';
const MAIL_THREAD = 'https://mail.google.com/mail/u/0/#inbox/FMfcgzQXKhWlxwdr';
const LONG = `https://example.com/${'a'.repeat(281)}`;

it.each([
  { page: DOCUMENT, forClient: true, forPerson: true },
  { page: 'https://docs.google.com/document/u/0/', forClient: false, forPerson: false },
  { page: MAIL_THREAD, forClient: false, forPerson: true },
  { page: 'https://mail.google.com/mail/u/0/#inbox', forClient: false, forPerson: false },
  { page: 'https://us02web.zoom.us/j/123456789', forClient: false, forPerson: false },
  { page: 'https://docs.google.com.example.com/document/d/1a2b3c', forClient: false, forPerson: true },
  { page: 'https://www.dropbox.com/scl/fi/a1b2c3/Plan.pdf', forClient: false, forPerson: false },
  { page: DOCUMENT.replace('https', 'http'), forClient: false, forPerson: false },
  { page: LONG.slice(0, 300), forClient: false, forPerson: true },
  { page: LONG, forClient: false, forPerson: false },
  { page: 'https://example.com/"><b>', forClient: false, forPerson: false },
])(
  '$page is a link for a client: $forClient, for the person: $forPerson',
  ({ page, forClient, forPerson }) => {
    const evidence = [{ surface_type: 'web', surface_identity: page, time: '10:00' }];
    expect(workLinkOf(evidence)).toBe(forClient ? page : null);
    expect(placeLinkOf(evidence)).toBe(forPerson ? page : null);
    expect(placeLinkOf([{ ...evidence[0], kind: 'meeting' }])).toBeNull();
  },
);

it('takes the latest link, of equals the later one', () => {
  const commit = 'https://git.example.com/ann/site';
  const visit = { surface_type: 'web', surface_identity: DOCUMENT, time: '10:30' };
  const push = { kind: 'push', url: commit, time: '10:30' };
  expect([workLinkOf([visit, push]), workLinkOf([push, visit])]).toEqual([commit, DOCUMENT]);
  expect(workLinkOf([push, null, { ...visit, time: '09:00' }, { text: 'typed' }])).toBe(commit);
  expect([workLinkOf('none'), placeLinkOf(undefined)]).toEqual([null, null]);
});
