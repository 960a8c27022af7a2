import { expect, it } from 'vitest';
import { markdownLine, markdownLink, markdownText } from './markdown.ts';

it.each([
  ['a plan: 50% of 2 * 3 (1) [x] #2 > snake_case', 'a plan: 50% of 2 * 3 (1) [x] #2 > snake_case'],
  ['*done* ~~not~~ `<b>`', '\\*done\\* ~\\~not\\~\\~ \\`&lt;b>\\`'],
  ['__init__.py', '\\_\\_init\\_\\_.py'],
  ['<Button>', '&lt;Button>'],
  ['ftp://a.example/_x', 'ftp://a.example/%5Fx'],
  ['https://a.example/__x__<img src=x>', 'https://a.example/%5F%5Fx%5F%5F&lt;img src=x>'],
  ['1. # a', '1\\. # a'],
  ['~~~ a', '~\\~\\~ a'],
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
