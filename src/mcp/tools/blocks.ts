import { trimmedTextOf } from '@workmosaic/shared';
import type { ActivityItem } from '../../bridge/storeRows.ts';
import type { BlockFilter } from '../../done/index.ts';
import { artifactKey } from '../../stats/index.ts';
import { fmtSeconds } from './format.ts';

const IN_LINE_MAX = 4;

/** A timeline row, the person's own or a member's. */
export interface Block {
  occurred_at: string;
  inference_window: string | null;
  local_date: string | null;
  title: string;
  description: string | null;
  evidence: string | null;
  activity: ActivityItem[] | null;
  /** Missing in older files. */
  active_seconds?: number | null;
  duration_minutes: number | null;
}

export const hasStart = (row: Pick<Block, 'occurred_at'>) => !Number.isNaN(Date.parse(row.occurred_at));

const itemsOf = (activity: unknown): ActivityItem[] => (Array.isArray(activity) ? activity : []);

const includesCi = (value: unknown, q: string) =>
  typeof value === 'string' && value.toLowerCase().includes(q);

/** Searches the parsed items, because keys and HTML entities of their JSON text could match. `q` is in lower case. */
export function matchingItems(activity: unknown, q: string): ActivityItem[] {
  return itemsOf(activity).filter(
    (item) => includesCi(item?.url, q) || includesCi(artifactKey(item)?.key, q),
  );
}

export const anyIncludes = (texts: readonly unknown[], q: string) =>
  texts.some((text) => includesCi(text, q));

export function mentions(texts: readonly unknown[], activity: unknown, q: string): boolean {
  return anyIncludes(texts, q) || matchingItems(activity, q).length > 0;
}

export function blockFilter(filter: unknown): BlockFilter | null {
  const text = trimmedTextOf(filter);
  if (text === '') return null;
  const q = text.toLowerCase();
  return {
    text,
    test: (block) => mentions([block.title, block.description, block.context], block.activity, q),
  };
}

export function artifactLabel(item: unknown): string | null {
  const artifact = artifactKey(item);
  return artifact && (artifact.bare ? artifact.source : `${artifact.source} "${artifact.title}"`);
}

/**
 * Names the windows that a block was spent in: first those that the filter asks for, with their own time. Web pages are
 * left out, because the export lists them as links.
 */
export function surfaceLine(activity: unknown, filter: BlockFilter | null): string {
  const wanted = new Set(filter ? matchingItems(activity, filter.text.toLowerCase()) : []);
  const labels = itemsOf(activity)
    .filter((item) => typeof item?.app === 'string' && artifactKey(item)?.bare === false)
    .sort((a, b) => Number(wanted.has(b)) - Number(wanted.has(a)) || (b.seconds ?? 0) - (a.seconds ?? 0))
    .slice(0, IN_LINE_MAX)
    .map(
      (item) =>
        artifactLabel(item) + (wanted.has(item) && item.seconds ? ` (${fmtSeconds(item.seconds)})` : ''),
    );
  return labels.length > 0 ? `In: ${labels.join(' · ')}` : '';
}
