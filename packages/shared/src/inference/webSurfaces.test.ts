import fc from 'fast-check';
import { expect, it } from 'vitest';
import { normalizeBlockPattern } from '../settings/websites.ts';
import { matchesAnyBlockPattern } from './matchesAnyBlockPattern.ts';
import { normalizeUrl } from './normalizeUrl.ts';
import { isScrollSurface, isStaticFeed } from './scrollFeeds.ts';
import { validateActivityEntry } from './validateActivityEntry.ts';

it.each([
  ['HTTPS://Ada:pass@Docs.Example.com:443/Plan/', 'https://docs.example.com/Plan'],
  ['https://example.com', 'https://example.com/'],
  ['https://example.com/a?b=2&a=1&a=0#part-3', 'https://example.com/a?a=1&a=0&b=2'],
  ['https://example.com/?utm_source=x&gclid=1&page=2', 'https://example.com/?page=2'],
  [
    'https://example.com/reset?access_token=t&X-Amz-Signature=s&code=1&country_code=de&sort_key=name',
    'https://example.com/reset?country_code=de&sort_key=name',
  ],
  ['https://mail.example.com/u/0/#inbox/abc', 'https://mail.example.com/u/0'],
  ['https://app.example.com/#/board?token=t&id=7', 'https://app.example.com/#/board?id=7'],
  ['https://shop.example.com/cart;jsessionid=1A2B?x=%zz', 'https://shop.example.com/cart?x=%zz'],
  ['not an address?token=1#x', 'not an address'],
])('normalizes %s', (address, identity) => {
  expect(normalizeUrl(address)).toBe(identity);
});

it('gives one identity to one page, and keeps it', () => {
  fc.assert(
    fc.property(fc.webUrl({ withQueryParameters: true, withFragments: true }), (address) => {
      const identity = normalizeUrl(address);
      expect(normalizeUrl(identity)).toBe(identity);
      expect(new URL(identity).host).toBe(new URL(address).host);
    }),
    { examples: [['http://a.aa??']] },
  );
});

it.each([
  ['https://www.reddit.com/r/x', ['reddit.com'], true],
  ['https://old.reddit.com:8080/', ['reddit.com'], true],
  ['https://notreddit.com/', ['reddit.com'], false],
  ['https://youtube.com/Shorts/abc?x=1', ['youtube.com/shorts'], true],
  ['https://youtube.com/shortsighted', ['youtube.com/shorts'], false],
  ['https://slack.com/', ['Slack', 'com'], false],
  ['tab:7', ['reddit.com'], false],
  ['https://xn--bcher-kva.de/neu', ['bücher.de'], true],
  ['http://localhost:3000/a', ['localhost:3000'], true],
  ['http://localhost:5173/a', ['localhost:3000'], false],
  ['https://mybank.com/', ['mybank.com:8443'], false],
  ['http://mybank.com/', ['mybank.com:80'], true],
  // What a row of the timeline keeps of a page doesn't tell the port.
  ['localhost', ['localhost:3000'], true],
  ['http://192.168.0.1/', ['192.168.0.1'], true],
  ['view-source:https://bank.example/a', ['bank.example'], true],
  ['blob:https://bank.example/0a1b', ['bank.example'], true],
  ['about:reader?url=https%3A%2F%2Fbank.example%2Fa', ['bank.example/a'], true],
  ['read://https_bank.example/?url=https%3A%2F%2Fbank.example%2F', ['bank.example'], true],
  ['chrome-distiller://0a1b/?title=A&url=https%3A%2F%2Fbank.example%2F', ['bank.example'], true],
  ['chrome-extension://abc/https://bank.example/statement.pdf', ['bank.example'], true],
  ['https://other.example/?next=https://bank.example/', ['bank.example'], false],
])('tells whether %s is under %j: %s', (address, patterns, isUnder) => {
  expect(matchesAnyBlockPattern(address, patterns)).toBe(isUnder);
});

it('covers every page by the pattern that its own address makes', () => {
  fc.assert(
    fc.property(fc.webUrl({ withQueryParameters: true }), (address) => {
      const pattern = normalizeBlockPattern(address);
      if (pattern) expect(matchesAnyBlockPattern(address, ['other.org', pattern])).toBe(true);
    }),
  );
});

it.each([
  ['x.com', '/home', true, true],
  ['facebook.com', '/', true, true],
  ['x.com', '/ada/status/1', true, false],
  ['youtube.com', '/shorts/abc', true, false],
  ['youtube.com', '/watch', false, false],
  ['example.com', '/', false, false],
])('knows the feed %s%s: scrolls %s, static %s', (host, path, scrolls, isStatic) => {
  expect([isScrollSurface(host, path), isStaticFeed(host, path)]).toEqual([scrolls, isStatic]);
});

it('accepts an entry with what is left out as empty, and refuses what is of the wrong kind', () => {
  expect(validateActivityEntry({ tab_id: 7, focus_start: 'soon', media_presence: 1 })).toEqual({
    ok: true,
    reason: null,
    entry: {
      url: '',
      tab_id: 7,
      app: '',
      title: '',
      extract_text: '',
      focus_start: 'soon',
      focus_end: '',
      input_active_seconds: 0,
      media_active_seconds: 0,
      media_presence: false,
      classifier_label: 'unknown',
    },
  });
  const reasons = [null, [], {}, { url: 7 }, { url: 'x', input_active_seconds: -1 }, { tab_id: 'x' }].map(
    (payload) => validateActivityEntry(payload).reason,
  );
  expect(reasons).toEqual([
    'not_an_object',
    'not_an_object',
    'no_surface',
    'bad_url',
    'bad_input_active_seconds',
    'bad_tab_id',
  ]);
});

it('bounds what a page calls itself', () => {
  const endless = '\u00a0'.repeat(300_000);
  const { entry } = validateActivityEntry({ url: `https://example.com/${endless}`, title: endless });
  expect([entry?.title.length, entry?.url.length]).toEqual([2000, 8192]);
});
