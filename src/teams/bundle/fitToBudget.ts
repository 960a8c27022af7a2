import { cutText } from '@workmosaic/shared';
import type { BundleBlock, DayBundle } from '../../bridge/channels/teams.ts';
import { cutToBytes } from './sanitize.ts';

export const BUNDLE_BYTE_BUDGET = 256 * 1024;
const LADDER_DESCRIPTION_CAP = 200;
const LADDER_MAX_SURFACES = 3;
const LADDER_FIELD_BYTE_CAP = 200;

/** The text that is hashed and measured. Without the time of sealing, equal days give equal texts. */
export function canonicalSerialize(bundle: DayBundle & { generated_at?: number }): string {
  const { generated_at: _stamp, ...content } = bundle;
  return JSON.stringify(content);
}

const bundleBytes = (bundle: DayBundle): number => Buffer.byteLength(canonicalSerialize(bundle));

const withBlocks = (bundle: DayBundle, change: (block: BundleBlock) => Partial<BundleBlock>): DayBundle => ({
  ...bundle,
  blocks: bundle.blocks.map((block) => ({ ...block, ...change(block) })),
});

const clamp = (text: string) => cutToBytes(text, LADDER_FIELD_BYTE_CAP);

/** Steps that shorten a bundle, the one that loses least first. None drops a block. */
const LADDER: readonly ((bundle: DayBundle) => DayBundle)[] = [
  keepLongestActivity,
  (bundle) =>
    withBlocks(bundle, ({ description }) => ({
      description: description && cutText(description, LADDER_DESCRIPTION_CAP),
    })),
  (bundle) => withBlocks(bundle, ({ surfaces }) => ({ surfaces: surfaces.slice(0, LADDER_MAX_SURFACES) })),
  (bundle) =>
    withBlocks(bundle, ({ title, description, surfaces }) => ({
      title: clamp(title),
      description: description && clamp(description),
      surfaces: surfaces.map(clamp),
    })),
];

/** Takes detail away until the bundle fits, or until there is none left to take. */
export function fitToBudget(whole: DayBundle): { bundle: DayBundle; fits: boolean } {
  let bundle = whole;
  for (const step of LADDER) {
    if (bundleBytes(bundle) <= BUNDLE_BYTE_BUDGET) return { bundle, fits: true };
    bundle = step(bundle);
  }
  return { bundle, fits: bundleBytes(bundle) <= BUNDLE_BYTE_BUDGET };
}

/**
 * Keeps as much activity as fits, the longest items first. The bytes are added up, each item's text and a comma
 * between two items, which spares serializing the bundle for every item.
 */
function keepLongestActivity(bundle: DayBundle): DayBundle {
  const bare = withBlocks(bundle, () => ({ activity: [] }));
  const ranked = bundle.blocks
    .flatMap(({ activity }, block) =>
      activity.map((item, position) => ({ item, block, position, seconds: Number(item?.seconds) || 0 })),
    )
    .sort((a, b) => b.seconds - a.seconds);
  const kept = bundle.blocks.map(() => new Set<number>());
  let room = BUNDLE_BYTE_BUDGET - bundleBytes(bare);
  for (const { item, block, position } of ranked) {
    room -= Buffer.byteLength(JSON.stringify(item ?? null)) + (kept[block].size > 0 ? 1 : 0);
    if (room < 0) break;
    kept[block].add(position);
  }
  bare.blocks.forEach((block, index) => {
    block.activity = bundle.blocks[index].activity.filter((_item, position) => kept[index].has(position));
  });
  return bare;
}
