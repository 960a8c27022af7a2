import { pathToFileURL } from 'node:url';
import { expect, it } from 'vitest';
import { isSamePage } from './isSamePage.ts';

it.each([
  [
    'the route and query of a page',
    'http://127.0.0.1:1/index.html?a=1#/b',
    'http://127.0.0.1:1/index.html',
    true,
  ],
  ['another page', 'http://127.0.0.1:1/other.html', 'http://127.0.0.1:1/index.html', false],
  ['no page yet', '', '', false],
  // A browser leaves these characters as they are; Node encodes them.
  ['a short name', 'file:///C:/RUNNER~1/[a]/i.html?q#/r', 'file:///C:/RUNNER%7E1/%5Ba%5D/i.html', true],
  ['another file', 'file:///C:/RUNNER~1/[b]/i.html', 'file:///C:/RUNNER%7E1/%5Ba%5D/i.html', false],
  ['a file and a web page', 'https://a.example/i.html', 'file:///i.html', false],
  ['a path that is none', 'file:///a%2Fb', 'file:///a%2Fb', false],
])('compares %s', (_, url, other, same) => expect(isSamePage(url, other)).toBe(same));

it('takes the letters of a file for what the system takes them', () => {
  const [url, other] = ['/Ä b/Index.html', '/ä b/index.html'].map((path) => pathToFileURL(path).href);
  expect([isSamePage(url, other, true), isSamePage(url, other, false)]).toEqual([true, false]);
});
