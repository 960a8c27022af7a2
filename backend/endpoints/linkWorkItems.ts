import { literalPattern } from '@workmosaic/shared';
import { z } from 'zod';
import type { Backend } from '../backend.ts';

const Visit = z.object({ url: z.string(), title: z.string(), seconds: z.number() });
const Block = z.object({ title: z.string(), active_seconds: z.number(), activity: z.array(Visit) });
const Group = z.object({ group_id: z.string(), blocks: z.array(Block) });
const Item = z.object({ ref: z.string(), key: z.string(), title: z.string(), digest: z.string() });
const LinkRequest = z.object({ groups: z.array(Group).max(25), items: z.array(Item).max(30) });

type Group = z.infer<typeof Group>;
type Item = z.infer<typeof Item>;

/** A single word in common may be chance. */
const MIN_SHARED_WORDS = 2;
/** An item's key in a title or an address counts as much as this many words in common. */
const KEY_WEIGHT = 20;
/** The share of the session's time that must fit the item, so that a short look at a ticket isn't enough. */
const MIN_SHARE = 0.25;
const EMPTY_WORDS = new Set(
  'and are but each for from how its not should that the this what when why with'.split(' '),
);

/** The link function, by plain rules in place of a model. */
export function linkWorkItemsEndpoints(backend: Backend): void {
  backend.edgeFunction('link-work-items', LinkRequest, (_caller, { groups, items }) => ({
    links: groups.map((group) => ({ group_id: group.group_id, ref: chooseItem(group, items) })),
  }));
}

/** The item whose key or words stood longest in the names of the session and of its windows and pages. */
export function chooseItem({ blocks }: Group, items: readonly Item[]): string | null {
  const sights = blocks.flatMap(({ title: task, active_seconds, activity }) =>
    (activity.length > 0 ? activity : [{ url: '', title: '', seconds: active_seconds }]).map(
      ({ url, title, seconds }) => ({
        text: `${task} ${title} ${url.replace(/\/issues\/(?=\d)/, '#')}`,
        words: wordsOf(`${task} ${title}`),
        seconds,
      }),
    ),
  );
  const totalSec = sights.reduce((sum, { seconds }) => sum + seconds, 0);
  let best = { ref: null as string | null, score: 0 };
  for (const { ref, key, title, digest } of items) {
    const itemWords = [...wordsOf(`${title} ${digest}`)];
    let [score, fittingSec] = [0, 0];
    for (const { text, words, seconds } of sights) {
      const likeness = namesKey(text, key) ? KEY_WEIGHT : itemWords.filter((word) => words.has(word)).length;
      if (likeness < MIN_SHARED_WORDS) continue;
      score += likeness * seconds;
      fittingSec += seconds;
    }
    if (fittingSec >= totalSec * MIN_SHARE && score > best.score) best = { ref, score };
  }
  return best.ref;
}

/** Whether the text contains the key as a whole: "BIL-142" doesn't contain "BIL-14". */
function namesKey(text: string, key: string): boolean {
  const escaped = literalPattern(key);
  return key !== '' && new RegExp(`(?<![a-z0-9])${escaped}(?![a-z0-9])`, 'i').test(text);
}

/** Without plural endings, and with the parts of a name such as `signIn` apart. */
function wordsOf(text: string): Set<string> {
  const words =
    text
      .replace(/(\p{Ll})(\p{Lu})/gu, '$1 $2')
      .toLowerCase()
      .match(/\p{L}{3,}/gu) ?? [];
  return new Set(
    words.filter((word) => !EMPTY_WORDS.has(word)).map((word) => word.replace(/ies$/, 'y').replace(/s$/, '')),
  );
}
