import { encode } from '@toon-format/toon';
import fc from 'fast-check';
import { expect, it } from 'vitest';
import { parseToon } from './parseToon.ts';

it.each<[string, string, unknown]>([
  [
    'scalars',
    'a: 007\nb: true\nc: null\nd:\ne: "x: \\"y\\""\nf: "\\q"',
    { a: '007', b: true, c: null, d: null, e: 'x: "y"', f: '\\q' },
  ],
  ['nested maps over empty lines', 'a:\n\n  b:\n    c: d\ne: f', { a: { b: { c: 'd' } }, e: 'f' }],
  ['an empty list', 'a[0]:\nb: c', { a: [], b: 'c' }],
  [
    'fewer items than counted',
    'a[3]:\n  - b: 1\n    c: 2\n  - b: 3',
    { a: [{ b: '1', c: '2' }, { b: '3' }] },
  ],
  ['a table of one field', 'a[2]{id}:\n  x\n  y', { a: ['x', 'y'] }],
  [
    'commas in a quoted cell',
    'a[1]{b,c,d}:\n  "x, \\"y\\", z",,true',
    { a: [{ b: 'x, "y", z', c: null, d: true }] },
  ],
  [
    'missing and extra cells',
    'a[2]{b,c}:\n  1\n  ,2,3',
    {
      a: [
        { b: '1', c: null },
        { b: null, c: '2' },
      ],
    },
  ],
  ['a quote inside a bare cell', 'a[1]{b,c}:\n  5" disk,"x"', { a: [{ b: '5" disk', c: 'x' }] }],
  ['a key line as a missing row', 'a[2]{b}:\n  x\nc: d', { a: ['x', 'c: d'] }],
])('reads %s', (_case, text, value) => {
  expect(parseToon(text)).toEqual(value);
});

it.each([
  [null, 'toon_empty'],
  [' \n ', 'toon_empty'],
  ['No tasks found', 'toon_unreadable_line: No tasks found'],
  ['a[1]:\n  - word', 'toon_unreadable_line: - word'],
  ['a: b\r\nc: d', 'toon_unreadable_line: a: b'],
  ['  a: b', 'toon_trailing_content: a: b'],
  ['a[1]:\n  - b: 1\n  - b: 2', 'toon_trailing_content: - b: 2'],
  ['a:   \n  b: c', 'toon_trailing_content: b: c'],
])('refuses %j', (text, message) => {
  expect(() => parseToon(text)).toThrow(message);
});

it('takes a key named __proto__ like any other', () => {
  expect(parseToon('__proto__:\n  tasks: x').tasks).toBeUndefined();
});

it('reads what the published encoder writes', () => {
  const awkward = fc.string({
    unit: fc.constantFrom(...',:"\\- \n\t[]{}#1aé\u2028\u00a0', '😀', 'true', 'null'),
  });
  // The encoder leaves rare kinds of white space at a text's ends unquoted, and the reader trims them.
  const text = fc
    .oneof(fc.string({ unit: 'grapheme' }), awkward)
    .filter((each) => !/^[^\S \n\t]|[^\S \n\t]$/.test(each));
  const scalar = fc.oneof(text, fc.boolean(), fc.constant(null));
  const some = <Value>(value: fc.Arbitrary<Value>) => fc.array(value, { minLength: 1, maxLength: 4 });
  const plain = { noNullPrototype: true };
  const row = fc.record({ id: text, content: scalar, done: fc.boolean() }, plain);
  const task = fc.record(
    { id: text, rows: some(row), owner: fc.record({ name: scalar }, plain), note: scalar },
    plain,
  );
  const answer = fc.record(
    { name: scalar, table: some(row), tasks: some(task), page: fc.record({ more: scalar }, plain) },
    plain,
  );
  fc.assert(fc.property(answer, (value) => void expect(parseToon(encode(value))).toEqual(value)));
  expect(parseToon(encode({ tasks: [], assignees: [{ id: 'x' }], count: 42 }))).toEqual({
    tasks: [],
    assignees: ['x'],
    count: '42',
  });
});
