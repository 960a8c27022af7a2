import fc from 'fast-check';
import { expect, it } from 'vitest';
import { isGrammarString, SKEL_MAX_CHARS, skeleton } from './skeleton.ts';

it.each([
  [
    { type: 'user', message: { role: 'user', content: 'hi' } },
    '{message:{content:str<s>,role:enum:user},type:enum:user}',
  ],
  [{ type: 'two words', other: { type: 'x'.repeat(17) } }, '{other:{type:str<m>},type:str<s>}'],
  [{ '/home/ada/a.ts': 1, 'salaries.xlsx': true }, '{key?:num,key?2:bool:true}'],
  [[1, 1, '', null, true], '[num|str<0>|null|…]'],
  [[[[[[[[1]]]]]]], '[[[[[[…]]]]]]'],
])('renders %j', (record, rendering) => {
  expect(skeleton(record)).toBe(rendering);
});

it('counts the keys beyond 24', () => {
  const record = Object.fromEntries(Array.from({ length: 30 }, (_, at) => [`k${at}`, 0]));
  expect(skeleton(record)).toMatch(/^\{(k\d+:num,){24}…\+6\}$/);
});

it('renders any record in its own grammar, which takes no free text', () => {
  fc.assert(
    fc.property(fc.jsonValue(), (value) => {
      const rendering = skeleton(value);
      return rendering.length > SKEL_MAX_CHARS || isGrammarString(rendering);
    }),
  );
  expect(['str<q>', '{text:"Fix it"}', `{${'k'.repeat(41)}:num}`, ''].filter(isGrammarString)).toEqual([]);
});
