/**
 * A bundle is written by another person's computer. What comes out of here is built anew from the known fields, so
 * that nothing in it can make the store refuse the day, which would hold up every row behind it, or break a page.
 */
import { cutText, isRecord, isTimeZone, isWebAddress } from '@workmosaic/shared';
import { z } from 'zod';
import type { BundleBlock } from '../../bridge/channels/teams.ts';
import type { ActivityItem } from '../../bridge/storeRows.ts';
import { parseJson } from '../../storage/index.ts';
import { open } from '../keys/crypto.ts';
import { isFilledText, listOf, textOr } from '../lists.ts';
import type { RelayRow } from '../teamClient.ts';
import { BUNDLE_MAX_BLOCKS, BUNDLE_SCHEMA_VERSION } from './blockBundle.ts';
import { DISPLAY_NAME_CAP, DONE_MAX, DONE_PLACES_MAX, EDIT_GROUPS_MAX, EDIT_NAME_CAP } from './sanitize.ts';

export const MAX_PLAINTEXT_BYTES = 1024 * 1024;
/** As far as a date reaches on either side of 1970. */
const LAST_INSTANT_MS = 8.64e15;

/** A list of which the entries that don't fit are left out. */
const soundEntries = <Entry>(schema: z.ZodType<Entry>, max = Number.POSITIVE_INFINITY) =>
  z
    .array(z.unknown())
    .transform((entries) => entries.flatMap((entry) => schema.safeParse(entry).data ?? []).slice(0, max));

const filled = z.string().min(1);
const text = z.string().nullish();
/** A click hands these to the system. */
const addressOrNull = text.transform((url) => (isWebAddress(url) ? url : null));
const addressOrAbsent = z
  .string()
  .transform((url) => (isWebAddress(url) ? url : undefined))
  .optional();

const WorkItem = z.object({ ref: filled, key: filled, url: addressOrNull });

const Ticket = WorkItem.extend({
  source: text,
  title: text,
  status: text,
  status_cat: text,
  resolved_at: z.number().nullish(),
});

const Group = z.object({
  name: z.string().max(EDIT_NAME_CAP).trim().min(1),
  rowIds: z
    .array(filled)
    .min(1)
    .transform((ids) => ids.slice(0, BUNDLE_MAX_BLOCKS)),
  userNamed: z.boolean().catch(false),
});

const Place = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('push'), time: z.string(), repo: filled, url: addressOrAbsent }),
  z.object({
    kind: z.enum(['work', 'meeting']),
    time: z.string(),
    surface_type: z.enum(['web', 'app']),
    surface_identity: filled,
    surface_title: z.string(),
    app: z.string(),
  }),
]);

const DoneEntry = z.object({
  kind: z.enum(['done', 'progress']),
  title: filled,
  thread: z.string(),
  at: z.string(),
  link: addressOrAbsent,
  places: soundEntries(Place, DONE_PLACES_MAX).optional(),
});

/** The day is never rejected for one of these. */
const Annotations = z.object({
  // The store repeats it in every block's row.
  display_name: z
    .string()
    .transform((name) => cutText(name, DISPLAY_NAME_CAP))
    .catch(''),
  tz: z.string().refine(isTimeZone).nullable().catch(null),
  work_items: soundEntries(Ticket).optional().catch(undefined),
  edits: soundEntries(Group, EDIT_GROUPS_MAX).optional().catch(undefined),
  done_ready: z.boolean().nullable().catch(null),
  done: soundEntries(DoneEntry, DONE_MAX).nullable().catch(null),
});

export type OpenedBundle = z.output<typeof Annotations> & { blocks: BundleBlock[] };

/** Null for a row that will never be a day: not for this key, changed, too large or against the format. */
export async function openBundle(
  row: RelayRow,
  publicKey: string,
  privateKey: Uint8Array,
): Promise<OpenedBundle | null> {
  const plaintext = await open(row.ciphertext, publicKey, privateKey).catch(() => null);
  if (!plaintext || plaintext.length > MAX_PLAINTEXT_BYTES) return null;
  const bundle = parseJson(Buffer.from(plaintext.buffer, plaintext.byteOffset, plaintext.length).toString());
  if (!isRecord(bundle) || bundle.schema_version !== BUNDLE_SCHEMA_VERSION) return null;
  if (bundle.local_date !== row.local_date || !Array.isArray(bundle.blocks)) return null;

  const byId = new Map<string, BundleBlock>();
  for (const given of bundle.blocks) {
    const block = soundBlock(given);
    if (!block || byId.has(block.id)) return null;
    byId.set(block.id, block);
  }
  return { ...Annotations.parse(bundle), blocks: [...byId.values()] };
}

const isNumber = (value: unknown): value is number => Number.isFinite(value);
const isInstant = (value: unknown): value is number => isNumber(value) && Math.abs(value) <= LAST_INSTANT_MS;

/** By hand: a pass may check a hundred thousand of them. */
function soundBlock(block: unknown): BundleBlock | null {
  if (!isRecord(block)) return null;
  const { id, title, start_ms, end_ms, active_minutes, active_seconds } = block;
  // Two ids that differ in half a character would be one to the store.
  if (!isFilledText(id) || /\p{Surrogate}/u.test(id) || typeof title !== 'string') return null;
  if (!isInstant(start_ms) || !isInstant(end_ms) || !isNumber(active_minutes)) return null;
  if (active_seconds !== undefined && !(isNumber(active_seconds) && active_seconds >= 0)) return null;
  return {
    id,
    title,
    start_ms,
    end_ms,
    active_minutes,
    active_seconds,
    description: textOr(block.description, null),
    surfaces: listOf(block.surfaces).filter(isFilledText),
    activity: listOf(block.activity).filter(isRecord).map(activityItem),
    work_item: block.work_item ? WorkItem.safeParse(block.work_item).data : undefined,
  };
}

/** Its address may be no web address, and stays: nothing but one is ever opened. */
const activityItem = ({ url, app, title, seconds }: Record<string, unknown>): ActivityItem => ({
  url: textOr(url, undefined),
  app: textOr(app, undefined),
  title: textOr(title, ''),
  seconds: isNumber(seconds) ? seconds : 0,
});
