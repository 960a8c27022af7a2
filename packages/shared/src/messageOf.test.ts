import { expect, it } from 'vitest';
import { messageOf } from './messageOf.ts';

it.each([
  ['an error', new TypeError('offline'), 'offline'],
  ['a plain object with a message', { message: 'offline', code: '08006' }, 'offline'],
  ['a text', 'offline', 'offline'],
  ['nothing', undefined, 'undefined'],
])('messageOf words %s', (_name, thrown, text) => {
  expect(messageOf(thrown)).toBe(text);
});
