import { BACKEND_BASE_URL, pageValues } from '../product/index.ts';
import type { OnboardingIdentity } from './onboardingData.ts';

export interface DemoCategory {
  id: string;
  label: string;
  /** A page of this kind, to show a block on. */
  demoUrl: string;
  /** 1 to 5: how likely it distracts such a person. */
  weight: Readonly<Record<OnboardingIdentity, number>>;
}

const weights = (
  founder: number,
  marketer_ops: number,
  developer: number,
  other: number,
  student: number,
  athlete: number,
) => ({ founder, marketer_ops, developer, other, student, athlete });

/** The page that is opened when nothing else is found. */
export const FALLBACK_DEMO_URL = 'https://www.reddit.com/r/AmItheAsshole/top/?t=week';

/** The distractions that are offered. Their pages are sections and old films that stay where they are. */
export const DEMO_CATEGORIES: readonly DemoCategory[] = [
  {
    id: 'tech-news',
    label: 'Tech news',
    demoUrl: 'https://techcrunch.com/2012/04/09/facebook-to-acquire-instagram-for-1-billion/',
    weight: weights(4, 4, 3, 3, 2, 1),
  },
  {
    id: 'political-news',
    label: 'Political news',
    demoUrl: 'https://www.politico.com/politics',
    weight: weights(3, 3, 2, 3, 3, 2),
  },
  {
    id: 'gaming-videos',
    label: 'Gaming videos',
    demoUrl: 'https://www.youtube.com/watch?v=MmB9b5njVbA',
    weight: weights(2, 2, 4, 3, 4, 2),
  },
  {
    id: 'sports-highlights',
    label: 'Sports highlights',
    demoUrl: 'https://www.youtube.com/watch?v=2O7K-8G2nwU',
    weight: weights(2, 2, 2, 2, 2, 5),
  },
  {
    id: 'celebrity-gossip',
    label: 'Celebrity gossip',
    demoUrl: 'https://people.com/celebrity/',
    weight: weights(2, 3, 2, 3, 3, 3),
  },
  {
    id: 'reddit-drama',
    label: 'Reddit drama threads',
    demoUrl: FALLBACK_DEMO_URL,
    weight: weights(3, 3, 4, 4, 4, 3),
  },
  {
    id: 'shopping',
    label: 'Online shopping',
    demoUrl: 'https://www.amazon.com/gp/bestsellers/',
    weight: weights(3, 4, 3, 4, 4, 3),
  },
];

/** The likeliest distractions of such a person first. */
export function sortCategoriesByIdentity(identity?: string): readonly DemoCategory[] {
  if (!identity) return DEMO_CATEGORIES;
  const weightOf = ({ weight }: DemoCategory) =>
    Object.hasOwn(weight, identity) ? weight[identity as OnboardingIdentity] : 0;
  return DEMO_CATEGORIES.toSorted((a, b) => weightOf(b) - weightOf(a));
}

/** The page of the first offered category that was chosen, whatever the order of choosing. */
export const demoUrlForCategory = (seedIds: readonly string[]): string | undefined =>
  DEMO_CATEGORIES.find(({ id }) => seedIds.includes(id))?.demoUrl;

export const RESOLVE_DEMO_TIMEOUT_MS = 5000;

/** Asks the backend for a page that fits a category in the person's own words; nothing when it finds none. */
export async function resolveDemoUrl(category: string): Promise<string | undefined> {
  const abort = new AbortController();
  const timer = setTimeout(() => abort.abort(), RESOLVE_DEMO_TIMEOUT_MS);
  try {
    const query = encodeURIComponent(category);
    const reply = await fetch(`${BACKEND_BASE_URL}/functions/v1/resolve-demo-url?q=${query}`, {
      headers: { apikey: pageValues.backendKey },
      signal: abort.signal,
    });
    if (!reply.ok) return undefined;
    const { url } = await reply.json();
    return typeof url === 'string' && url !== '' ? url : undefined;
  } catch {
    return undefined;
  } finally {
    clearTimeout(timer);
  }
}

/** How long the demo waits for the extension to report the block, by how the extension is connected. */
export const WITNESS_TIMEOUT_WS_MS = 8000;
export const WITNESS_TIMEOUT_HTTP_MS = 15_000;
/** Between the reported block and what it reveals. */
export const DEMO_REVEAL_DELAY_MS = 1500;
/** A developer's switch of the demo picker. */
export const DEMO_MOCK = false;
