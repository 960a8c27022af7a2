import fc from 'fast-check';
import { expect, it } from 'vitest';
import { REDACTED, scrub } from './textScrub.ts';

const X = REDACTED;
const body = (length: number) => 'xY3'.repeat(length).slice(0, length);
const jwt = `eyJ${body(20)}.${body(30)}.${body(20)}-`;
const keyBlock = (kind = '') =>
  `-----BEGIN ${kind}PRIVATE KEY-----\n${body(64)}\n${body(20)}\n-----END ${kind}PRIVATE KEY-----`;

it.each([
  ['key blocks', `a ${keyBlock()} b ${keyBlock('RSA ')} c`, `a ${X} b ${X} c`],
  ['an access key id', `id AKIA${'A1'.repeat(8)}, AKIA${'A1'.repeat(8)}B`, `id ${X}, AKIA${'A1'.repeat(8)}B`],
  ['an API key', `(AIza${body(35)})`, `(${X})`],
  ['a chat token', `xoxb-${body(10)} xoxz-${body(10)}`, `${X} xoxz-${body(10)}`],
  ['a code host token', `ghp_${body(30)} ghp_${body(29)}`, `${X} ghp_${body(29)}`],
  ['a web token in a header', `Authorization: Bearer ${jwt.slice(0, -1)}`, `Authorization: Bearer ${X}`],
  ['any other bearer', 'bearer abc.def== and so on', `${X} and so on`],
  ['an upper-case setting', 'DB_PASSWORD = hunter2 MODE=dev', `${X} MODE=dev`],
  ['a setting that begins with its word', 'PASSWORD_PROD=hunter2 SECRET_VALUE=a TOKEN_X=b', `${X} ${X} ${X}`],
  ['a setting in quotes', 'DB_PASSWORD="correct horse battery" next', `${X} next`],
  ['a bare name', 'PASSWORD=hunter2', X],
  ['a key and its value on the next line', 'password:\n  hunter2 ok', `${X} ok`],
  ['a value in quotes', `password: "correct horse battery" and 'api-key' = 'a b'`, `${X} and '${X}`],
  ['a quote that never closes', `password: "correct horse`, `${X} horse`],
  ['a key in JSON', '{"client_secret": "a b", "id": 1}', `{"${X}, "id": 1}`],
  ['long runs', `${'a1'.repeat(16)} ${body(40)}== ${'a1'.repeat(20)}`, `${X} ${X} ${X}`],
])('redacts %s', (_case, text, scrubbed) => {
  expect(scrub(text)).toBe(scrubbed);
});

it.each([
  'Meet Anna at 9:30 and talk about the token economy, her keynote and what to keep secret.',
  'NODE_ENV=production KEY=1 AUTHOR=ada my_token=abc',
  `${'a1'.repeat(15)}b ${body(39)}`,
  'eyJ.abc the monkey = 3',
])('leaves ordinary text alone: %s', (text) => {
  expect(scrub(text)).toBe(text);
});

it('answers anything but a text unchanged', () => {
  expect([scrub(null), scrub(7), scrub('')]).toEqual([null, 7, '']);
});

/** The shape as it reads on paper; the one in use finds the same matches in linear time. */
it('finds web tokens wherever they stand', () => {
  const plain = /\beyJ[\w-]+\.[\w-]+\.[\w-]+\b/g;
  const text = fc
    .array(fc.constantFrom('eyJ', 'a', '-', '_', '.', ' ', '+'), { maxLength: 24 })
    .map((parts) => parts.join(''));
  fc.assert(
    fc.property(text, (each) => void expect(scrub(each)).toBe(each.replace(plain, X))),
    { numRuns: 2000 },
  );
});
