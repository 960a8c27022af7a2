/** Limits every field of a bundle that `fitToBudget` never trims. */
import { isRecord, listOf, recordsOf, textOf } from '@workmosaic/shared';
import type { BlockTicket, BundleDoneEntry, BundlePlace, BundleTicket } from '../../bridge/channels/teams.ts';
import type { StretchGroup } from '../../bridge/storeRows.ts';
import { byText } from '../../utils/byText.ts';
import { cappedLine } from './blocks.ts';

export const BUNDLE_WORK_ITEMS_MAX = 50;
export const DONE_MAX = 100;
export const DONE_PLACES_MAX = 4;
export const EDIT_GROUPS_MAX = 80;
export const EDIT_NAME_CAP = 80;
export const DISPLAY_NAME_CAP = 60;
const REF_BYTES = 64;
const KEY_BYTES = 160;
const URL_BYTES = 300;

/** The head of a text that fits so many bytes of UTF-8, cut between characters. */
export function cutToBytes(text: string, cap: number): string {
  if (Buffer.byteLength(text) <= cap) return text;
  return text.slice(0, new TextEncoder().encodeInto(text, new Uint8Array(cap)).read);
}

const capped = (value: unknown, cap: number): string | null =>
  cutToBytes(cappedLine(value, cap), cap) || null;

export const clockTime = (value: unknown): string =>
  typeof value === 'string' && /^\d\d:\d\d$/.test(value) ? value : '';

export interface BlockLink {
  block_id: string;
  item_ref: string;
  item_key: string;
  item_url?: string | null;
}

export function blockWorkItem(link: BlockLink): BlockTicket | null {
  const [ref, key] = [capped(link.item_ref, REF_BYTES), capped(link.item_key, KEY_BYTES)];
  return ref && key ? { ref, key, url: capped(link.item_url, URL_BYTES) } : null;
}

/** Leaves out when a ticket was updated: every touch of one would change the bundle, and have it staged again. */
export function sanitizeWorkItems(items: unknown): BundleTicket[] {
  const byRef = new Map<string, BundleTicket>();
  for (const item of recordsOf(items)) {
    const [ref, key] = [capped(item.ref, REF_BYTES), capped(item.key, KEY_BYTES)];
    if (!ref || !key || byRef.has(ref)) continue;
    byRef.set(ref, {
      ref,
      key,
      source: capped(item.source, 32),
      url: capped(item.url, URL_BYTES),
      title: capped(item.title, 120),
      status: capped(item.status, 40),
      status_cat: capped(item.status_cat, 16),
      resolved_at: Number.isFinite(item.resolved_at) ? Math.round(item.resolved_at as number) : null,
    });
  }
  const inRefOrder = (a: BundleTicket, b: BundleTicket) => byText(a.ref, b.ref);
  const tickets = [...byRef.values()].sort(inRefOrder);
  const open = tickets.filter(({ status_cat }) => status_cat !== 'done');
  const resolved = tickets
    .filter(({ status_cat }) => status_cat === 'done')
    .sort((a, b) => (b.resolved_at ?? 0) - (a.resolved_at ?? 0));
  return [...open, ...resolved].slice(0, BUNDLE_WORK_ITEMS_MAX).sort(inRefOrder);
}

export function sanitizeDone(entries: unknown, { places: withPlaces = true } = {}): BundleDoneEntry[] {
  const kept: BundleDoneEntry[] = [];
  for (const entry of recordsOf(entries)) {
    const { kind } = entry;
    const title = capped(entry.title, 300);
    if ((kind !== 'done' && kind !== 'progress') || !title) continue;
    const link = capped(entry.link, URL_BYTES);
    const places = withPlaces ? sanitizePlaces(entry.places) : [];
    kept.push({
      kind,
      title,
      thread: capped(entry.thread, 200) ?? '',
      at: clockTime(entry.at),
      ...(link && { link }),
      ...(places.length > 0 && { places }),
    });
    if (kept.length === DONE_MAX) break;
  }
  return kept;
}

/** The earliest distinct places. Only named fields are taken, so that what was typed there is never sent. */
export function sanitizePlaces(items: unknown): BundlePlace[] {
  const byKey = new Map<string, BundlePlace>();
  const inOrder = recordsOf(items).sort((a, b) => byText(String(a.time ?? ''), String(b.time ?? '')));
  for (const item of inOrder) {
    const place = item.kind === 'push' ? pushPlace(item) : surfacePlace(item);
    if (!place) continue;
    const key = place.kind === 'push' ? `push|${place.url ?? place.repo}` : place.surface_identity;
    if (!byKey.has(key)) byKey.set(key, place);
    if (byKey.size === DONE_PLACES_MAX) break;
  }
  return [...byKey.values()];
}

function pushPlace(item: Record<string, unknown>): BundlePlace | null {
  const [repo, url] = [capped(item.repo, 200), capped(item.url, URL_BYTES)];
  return repo ? { kind: 'push', time: clockTime(item.time), repo, ...(url && { url }) } : null;
}

function surfacePlace(item: Record<string, unknown>): BundlePlace | null {
  // A conversation with a coding agent is known by its transcript's path, which begins with the home folder.
  const identity = capped(textOf(item.surface_identity).replace(/#agent:.*[\\/]/s, '#agent:'), URL_BYTES);
  if (!identity) return null;
  return {
    kind: item.kind === 'meeting' ? 'meeting' : 'work',
    time: clockTime(item.time),
    surface_type: item.surface_type === 'web' ? 'web' : 'app',
    surface_identity: identity,
    surface_title: capped(item.surface_title, 120) ?? '',
    app: capped(item.app, 200) ?? '',
  };
}

/** Keeps only groups that hold a block of the bundle. */
export function sanitizeEdits(groups: unknown, blockIds: ReadonlySet<unknown>): StretchGroup[] {
  return listOf(groups)
    .slice(0, EDIT_GROUPS_MAX)
    .filter(isRecord)
    .map((group) => ({
      name: cappedLine(group.name, EDIT_NAME_CAP),
      rowIds: listOf(group.rowIds).filter((id): id is string => blockIds.has(id)),
      userNamed: group.userNamed === true,
    }))
    .filter(({ name, rowIds }) => name !== '' && rowIds.length > 0);
}
