import { expect, it } from 'vitest';
import {
  BROWSER_ICONS,
  browserDisplayName,
  browserIcon,
  browserNameMatches,
  hasKnownTld,
  isDomainName,
  isHttpUrl,
  normalizeSiteInput,
} from './index.ts';

it.each([
  ['Microsoft Edge', 'edge', 'Microsoft Edge'],
  ['ChatGPT Atlas', 'atlas', 'ChatGPT Atlas'],
  ['Opera', 'operaGx', 'Opera GX'],
  ['BRAVE Browser', 'brave', 'Brave'],
  ['Vivaldi', undefined, 'Vivaldi'],
  ['', undefined, ''],
] as const)('shows %j with the icon %s as %j', (name, icon, displayName) => {
  expect(browserIcon(name)).toBe(icon && BROWSER_ICONS[icon]);
  expect(browserDisplayName(name)).toBe(displayName);
});

it('joins reports that name a browser differently', () => {
  expect([browserNameMatches('Chrome', 'google chrome'), browserNameMatches('Firefox', 'Arc')]).toEqual([
    true,
    false,
  ]);
});

it.each([
  ['example.com', true],
  ['example.co.uk', true],
  ['cat videos on Example.TV tonight', true],
  ['example.company', false],
  ['cat videos', false],
])('finds a site in %j: %s', (text, found) => expect(hasKnownTld(text)).toBe(found));

it('takes the host of a typed site', () => {
  const typed = [' https://www.Example.com/feed?a=1', 'example.com?next=/home', 'cat videos'];
  expect(typed.map(normalizeSiteInput)).toEqual(['example.com', 'example.com', null]);
  expect([isDomainName('Example.com'), isDomainName(' example.com')]).toEqual([true, false]);
});

it('opens web addresses only', () => {
  const links = ['https://example.com', 'HTTP://example.com', 'edge-store://item', '/install', ''];
  expect(links.map(isHttpUrl)).toEqual([true, true, false, false, false]);
});
