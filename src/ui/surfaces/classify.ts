import { remembered, withoutWww } from '@workmosaic/shared';
import {
  APP_CATEGORIES,
  CATEGORY_COLORS,
  CATEGORY_LABELS,
  type CategoryKey,
  HASH_COLORS,
  SITE_CATEGORY_KEYS,
} from './categories.ts';

const APP_PREFIX = 'app:';
/** "Adobe Photoshop 2026" */
const TRAILING_YEAR = / 20\d\d$/;
const DOMAIN_KEY_PATTERN = /\.(?:com|net|org|io|us|me|ai)$/;

export function parseSurfaceKey(key: string): { kind: 'app' | 'host'; name: string } {
  const text = key.trim().toLowerCase();
  return text.startsWith(APP_PREFIX)
    ? { kind: 'app', name: text.slice(APP_PREFIX.length).trim() }
    : { kind: 'host', name: withoutWww(text) };
}

/** A whole domain fits itself and its subdomains; any other key fits wherever it occurs in the host. */
export function siteKeyMatches(host: string, key: string): boolean {
  return DOMAIN_KEY_PATTERN.test(key) ? host === key || host.endsWith(`.${key}`) : host.includes(key);
}

export const categorizeSurface = remembered((key): CategoryKey | undefined => {
  const { kind, name } = parseSurfaceKey(key);
  if (kind === 'app') return APP_CATEGORIES.get(name.replace(TRAILING_YEAR, ''));
  return SITE_CATEGORY_KEYS.find(([, keys]) => keys.some((siteKey) => siteKeyMatches(name, siteKey)))?.[0];
});

/** The same colour for the same text, on every machine. */
export function hashColor(text: string): string {
  let hash = 0;
  for (let index = 0; index < text.length; index++) {
    hash = (Math.imul(hash, 31) + text.charCodeAt(index)) >>> 0;
  }
  return HASH_COLORS[hash % HASH_COLORS.length];
}

export function surfaceColor(key: string): string {
  const category = categorizeSurface(key);
  return category ? CATEGORY_COLORS[category] : hashColor(key);
}

export const categoryLabelOf = (key: string): string => CATEGORY_LABELS[categorizeSurface(key) ?? 'other'];

/** A category's colour as it is drawn: on the dark theme's cards, never darker than a bar or a dot is seen well. */
export const drawnColor = (color: string): string => `oklch(from ${color} max(l, var(--least-light)) c h)`;

export interface ColoredBlock {
  title: string;
  surfaces: readonly string[];
  is_user?: boolean;
  is_mixed?: boolean;
}

const firstCategoryOf = (surfaces: readonly string[]): CategoryKey | undefined => {
  for (const surface of surfaces) {
    const category = categorizeSurface(surface);
    if (category) return category;
  }
  return undefined;
};

export function blockCategory(block: ColoredBlock): CategoryKey {
  if (block.is_user) return 'planned';
  if (block.is_mixed || block.title === 'Mixed') return 'mixed';
  return firstCategoryOf(block.surfaces) ?? 'other';
}

/** A block's colour: the one that its category has in the day's figures. */
export const blockStyle = (block: ColoredBlock): string => CATEGORY_COLORS[blockCategory(block)];

export const taskColor = (title: string, surfaces: readonly string[]): string =>
  blockStyle({ title, surfaces });
