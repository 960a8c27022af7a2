import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { recapSubject } from './DailyEmailPreview.tsx';
import {
  DEMO_CATEGORIES,
  demoUrlForCategory,
  RESOLVE_DEMO_TIMEOUT_MS,
  resolveDemoUrl,
  sortCategoriesByIdentity,
} from './demoCategories.ts';
import { checkCategoryVagueness, highRiskSiteEntry } from './demoEntries.ts';
import { EMAIL_PREVIEW_BARS } from './illustrations.ts';

it.each([
  ['youtube', /^Add more detail\./],
  ['  X ', /^Add more detail\./],
  ['  Social Media ', /^Too broad\. What about "social media" distracts you\?$/],
  ['cat videos on Example', undefined],
])('asks for more than %j: %s', (text, reason) => {
  const { tooVague, reason: given } = checkCategoryVagueness(text);
  expect(tooVague).toBe(reason !== undefined);
  if (reason) expect(given).toMatch(reason);
});

it('offers the likeliest distractions first', () => {
  const order = (identity?: string) => sortCategoriesByIdentity(identity).map(({ id }) => id);
  const table = DEMO_CATEGORIES.map(({ id }) => id);
  expect(order('other')).toEqual([
    'reddit-drama',
    'shopping',
    'tech-news',
    'political-news',
    'gaming-videos',
    'celebrity-gossip',
    'sports-highlights',
  ]);
  expect([order(), order('pilot'), order('constructor')]).toEqual([table, table, table]);
});

it('shows the first offered category that was chosen', () => {
  expect(demoUrlForCategory(['shopping', 'tech-news'])).toBe(DEMO_CATEGORIES[0].demoUrl);
  expect(demoUrlForCategory([])).toBeUndefined();
});

it('knows the sites that hold work as well, not their subdomains', () => {
  expect(highRiskSiteEntry('X.com')).toBe(highRiskSiteEntry('twitter.com'));
  expect(highRiskSiteEntry('linkedin.com')?.copy).toBe(
    'Block specific LinkedIn content instead, like "thought-leader posts on LinkedIn".',
  );
  expect(highRiskSiteEntry('old.reddit.com')).toBeUndefined();
});

it('fills the sample e-mail’s day bar', () => {
  expect(EMAIL_PREVIEW_BARS.reduce((sum, { share }) => sum + share, 0)).toBe(100);
});

it('dates the sample e-mail', () => {
  const days = [1, 2, 3, 11, 12, 13, 21, 22, 23, 30].map((day) => recapSubject(new Date(2026, 2, day)));
  expect(days.join('').replaceAll('Workmosaic Daily Recap: March', '')).toBe(
    ' 1st 2nd 3rd 11th 12th 13th 21st 22nd 23rd 30th',
  );
});

describe('a page for a category in the person’s own words', () => {
  beforeEach(() => void vi.useFakeTimers());
  afterEach(() => {
    vi.useRealTimers();
    vi.unstubAllGlobals();
  });
  const answer = (reply: () => Promise<Response>) => vi.stubGlobal('fetch', vi.fn(reply));

  it.each([
    {
      case: 'a page',
      reply: () => Response.json({ url: 'https://example.com' }),
      url: 'https://example.com',
    },
    { case: 'an empty address', reply: () => Response.json({ url: '' }), url: undefined },
    { case: 'no text', reply: () => Response.json({ url: 7 }), url: undefined },
    { case: 'an error', reply: () => Response.json({ url: 'a' }, { status: 500 }), url: undefined },
    { case: 'no JSON', reply: () => new Response('<html>'), url: undefined },
  ])('given $case', async ({ reply, url }) => {
    answer(async () => reply());
    expect(await resolveDemoUrl('cats & dogs')).toBe(url);
    expect(vi.mocked(fetch).mock.calls[0][0]).toMatch(
      /\/functions\/v1\/resolve-demo-url\?q=cats%20%26%20dogs$/,
    );
  });

  it('is given up after five seconds', async () => {
    vi.stubGlobal(
      'fetch',
      (_url: string, { signal }: RequestInit) =>
        new Promise((_, reject) => signal?.addEventListener('abort', () => reject(signal.reason))),
    );
    const page = resolveDemoUrl('cats');
    await vi.advanceTimersByTimeAsync(RESOLVE_DEMO_TIMEOUT_MS);
    expect(await page).toBeUndefined();
  });
});
