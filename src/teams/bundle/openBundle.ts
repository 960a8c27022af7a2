/**
 * A bundle is written by another person's computer. What comes out of here is built anew from the known fields, each
 * within what such a computer would send, so that nothing in it can make the store refuse the day, which would hold up
 * every row behind it, or break a page, a report or an AI client's tool.
 */
import { isFilledText, isRecord, isTimeZone, isWebAddress, listOf, parseJson } from '@workmosaic/shared';
import { z } from 'zod';
import type { BundleBlock } from '../../bridge/channels/teams.ts';
import type { ActivityItem } from '../../bridge/storeRows.ts';
import { open } from '../keys/crypto.ts';
import type { RelayRow } from '../teamClient.ts';
import { BUNDLE_MAX_BLOCKS, BUNDLE_SCHEMA_VERSION } from './blockBundle.ts';
import {
  cappedLine,
  DESCRIPTION_CAP,
  fitsDay,
  LONGEST_DAY_MS,
  MAX_SURFACES,
  SURFACE_LEN_CAP,
  TITLE_CAP,
} from './blocks.ts';
import {
  BUNDLE_WORK_ITEMS_MAX,
  clockTime,
  DISPLAY_NAME_CAP,
  DONE_MAX,
  DONE_PLACES_MAX,
  EDIT_GROUPS_MAX,
  EDIT_NAME_CAP,
} from './sanitize.ts';

export const MAX_PLAINTEXT_BYTES = 1024 * 1024;
/** For every text of a bundle that has no limit of its own. */
const LINE_CAP = 300;
/** Later instants have a year of five digits, and the very last have no local time in some zones. */
const LAST_INSTANT_MS = Date.parse('9999-12-30');

/** A list without the entries that the schema refuses. */
const soundEntries = <Entry>(schema: z.ZodType<Entry>, max = Number.POSITIVE_INFINITY) =>
  z
    .array(z.unknown())
    .transform((entries) => entries.flatMap((entry) => schema.safeParse(entry).data ?? []).slice(0, max));

const Line = z.string().transform((text) => cappedLine(text, LINE_CAP));
const FilledLine = Line.refine(isFilledText);
const OptionalLine = Line.nullish();
const ClockTime = z.string().transform(clockTime);
/** Only web addresses are kept, for a click has the system open them. */
const isAddress = (url: unknown): url is string => isWebAddress(url) && url.length <= LINE_CAP;
const AddressOrNull = z
  .string()
  .nullish()
  .transform((url) => (isAddress(url) ? url : null));
const AddressOrAbsent = z
  .string()
  .transform((url) => (isAddress(url) ? url : undefined))
  .optional();

const LinkedTicket = z.object({ ref: FilledLine, key: FilledLine, url: AddressOrNull });

const Ticket = LinkedTicket.extend({
  source: OptionalLine,
  title: OptionalLine,
  status: OptionalLine,
  status_cat: OptionalLine,
  resolved_at: z
    .number()
    .nullish()
    .transform((ms) => (!ms || (ms > 0 && ms <= LAST_INSTANT_MS) ? ms : null)),
});

const Group = z.object({
  name: z.string().max(EDIT_NAME_CAP).trim().min(1),
  rowIds: z
    .array(z.string().min(1))
    .min(1)
    .transform((ids) => ids.slice(0, BUNDLE_MAX_BLOCKS)),
  userNamed: z.boolean().catch(false),
});

const Place = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('push'), time: ClockTime, repo: FilledLine, url: AddressOrAbsent }),
  z.object({
    kind: z.enum(['work', 'meeting']),
    time: ClockTime,
    surface_type: z.enum(['web', 'app']),
    surface_identity: FilledLine,
    surface_title: Line,
    app: Line,
  }),
]);

const DoneEntry = z.object({
  kind: z.enum(['done', 'progress']),
  title: FilledLine,
  thread: Line,
  at: ClockTime,
  link: AddressOrAbsent,
  places: soundEntries(Place, DONE_PLACES_MAX).optional(),
});

/** Fields that are left out or emptied where they are unsound: the day is never rejected for them. */
const Annotations = z.object({
  // Short, because the store repeats the name in every block's row.
  display_name: z
    .string()
    .transform((name) => cappedLine(name, DISPLAY_NAME_CAP))
    .catch(''),
  tz: z.string().refine(isTimeZone).nullable().catch(null),
  work_items: soundEntries(Ticket, BUNDLE_WORK_ITEMS_MAX).optional().catch(undefined),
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
    if (!block || byId.has(block.id) || !fitsDay(block, row.local_date)) return null;
    byId.set(block.id, block);
  }
  return { ...Annotations.parse(bundle), blocks: [...byId.values()] };
}

const isNumber = (value: unknown): value is number => Number.isFinite(value);

/** Checked without a schema, which is faster: a pass may check a hundred thousand blocks. */
function soundBlock(block: unknown): BundleBlock | null {
  if (!isRecord(block)) return null;
  const { id, title, start_ms, end_ms, active_minutes, active_seconds } = block;
  // Two ids that differ in half a character would be one to the store.
  if (!isFilledText(id) || /\p{Surrogate}/u.test(id) || typeof title !== 'string') return null;
  if (!isNumber(start_ms) || !isNumber(end_ms) || !isNumber(active_minutes)) return null;
  if (active_seconds !== undefined && !isNumber(active_seconds)) return null;
  return {
    id,
    title: cappedLine(title, TITLE_CAP),
    start_ms,
    end_ms,
    active_minutes,
    active_seconds,
    description: cappedLine(block.description, DESCRIPTION_CAP) || null,
    surfaces: listOf(block.surfaces)
      .map((surface) => cappedLine(surface, SURFACE_LEN_CAP))
      .filter(Boolean)
      .slice(0, MAX_SURFACES),
    activity: listOf(block.activity).filter(isRecord).map(activityItem),
    work_item: block.work_item ? LinkedTicket.safeParse(block.work_item).data : undefined,
  };
}

/** Keeps an address that is no web address, such as a browser's own page: only web addresses are ever opened. */
const activityItem = ({ url, app, title, seconds }: Record<string, unknown>): ActivityItem => ({
  url: cappedLine(url, LINE_CAP) || undefined,
  app: cappedLine(app, LINE_CAP) || undefined,
  title: cappedLine(title, TITLE_CAP),
  seconds: isNumber(seconds) && seconds >= 0 && seconds * 1000 <= LONGEST_DAY_MS ? seconds : 0,
});
