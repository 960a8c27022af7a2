import { expect, it } from 'vitest';
import { markdownLine, markdownLink, markdownText } from './markdown.ts';

it.each([
  ['a plan: 50% *done* (1) [x] #2 > `npm test`', 'a plan: 50% *done* (1) [x] #2 > `npm test`'],
  ['press ` and ``', 'press \\` and \\`\\`'],
  ['~~~ a', '\\~~~ a'],
  ['# a', '\\# a'],
  ['---', '\\---'],
  ['[a]: https://evil.example/', '\\[a]: https://evil.example/'],
  ['#general is quiet', '#general is quiet'],
])('writes %j at the beginning of a line as %j', (text, markdown) => {
  expect(markdownLine(text)).toBe(markdown);
});

it('keeps a link whole between lone backticks', () => {
  const line = `${markdownText('a ` b')} ${markdownLink('c ` d', 'https://example.com/?`')}`;
  expect(line).toBe('a \\` b [c \\` d](https://example.com/?%60)');
});
