import { cutText, ONE_DAY_MS, oneLine, recordOf, textOf } from '@workmosaic/shared';
import { scrubRecord } from '../../taskInference/index.ts';
import type { Ticket } from '../ticket.ts';

export const SYNC_MAX_ITEMS = 200;
export const DONE_KEEP_DAYS = 14;
export const DIGEST_CHARS = 240;
export const TITLE_CAP = 200;
export const NAME_CAP = 80;
export const STATUS_CAP = 40;

const MAX_PAGES = 10;
/**
 * Texts are cut to this length, far above every cap, before they are cleaned. Nested angle brackets would otherwise
 * cost a pass over the whole body for each level.
 */
const READ_CHARS = 10_000;

/**
 * A vendor's text on one line, without secrets, and without the runs of angle brackets that delimit data in the link
 * prompt.
 */
export function flatten(text: unknown, cap: number): string {
  if (typeof text !== 'string') return '';
  let flat = cutText(text, READ_CHARS).replace(/[\u0000-\u001f\u007f]/g, ' ');
  // Taking out one run can join two halves of another.
  for (let before = ''; flat !== before; ) {
    before = flat;
    flat = flat.replace(/<{3,}/g, '').replace(/>{3,}/g, '');
  }
  return cutText(scrubRecord(oneLine(flat)), cap);
}

/** Vendors send ids as texts or as numbers. */
export const idOf = (value: unknown): string => (typeof value === 'number' ? String(value) : textOf(value));

export function timeOf(value: unknown): number | null {
  const ms = typeof value === 'number' ? value : Date.parse(textOf(value));
  return Number.isFinite(ms) ? ms : null;
}

const ERROR_FIELDS = ['error', 'errors', 'errorMessages', 'isError'];

/** Some APIs send the error fields with every answer, and leave them empty when all went well. */
const isFilled = (value: unknown): boolean =>
  typeof value === 'object' && value !== null ? Object.keys(value).length > 0 : Boolean(value);

/** Vendors report some failures as ordinary answers. Taken for "no tickets", one would empty the person's list. */
export function throwIfFailure(answer: unknown): void {
  const fields = recordOf(answer);
  if (ERROR_FIELDS.some((name) => isFilled(fields[name]))) throw new Error('vendor_error');
}

/** The list that the vendor was asked for. An answer without any list is a failure, and doesn't mean "no tickets". */
export function requireList(answer: unknown, list: unknown = answer): unknown[] {
  throwIfFailure(answer);
  if (!Array.isArray(list)) throw new Error('bad_answer');
  return list;
}

export const doneCutoffMs = (nowMs: number): number => nowMs - DONE_KEEP_DAYS * ONE_DAY_MS;

export function isOpenOrRecent(item: Ticket, nowMs: number): boolean {
  return item.status_cat !== 'done' || (item.resolved_at !== null && item.resolved_at >= doneCutoffMs(nowMs));
}

export function missingFrom(items: readonly Ticket[], known: readonly Ticket[]): Ticket[] {
  const refs = new Set(items.map(({ ref }) => ref));
  return known.filter(({ ref }) => !refs.has(ref));
}

/**
 * A list that lacks some of the tickets that the vendor says there are. The missing ones aren't gone, so the sync keeps
 * what it knew of them. `mayLack` tells which tickets could be missing.
 */
export class ShortAnswer extends Error {
  readonly items: readonly Ticket[];
  readonly mayLack: (item: Ticket) => boolean;

  constructor(items: readonly Ticket[], mayLack: (item: Ticket) => boolean = () => true) {
    super('short_answer');
    this.items = items;
    this.mayLack = mayLack;
  }
}

interface Page<Cursor> {
  /** One for each record of the page; null where it gives no item. */
  items: (Ticket | null)[];
  next: Cursor | undefined;
}

/** Reads page after page, until there is no more or enough. */
export async function readPages<Cursor>(
  readPage: (cursor?: Cursor) => Promise<Page<Cursor>>,
): Promise<Ticket[]> {
  const held: Ticket[] = [];
  let cursor: Cursor | undefined;
  for (let page = 0; page < MAX_PAGES && held.length < SYNC_MAX_ITEMS; page++) {
    const { items, next } = await readPage(cursor);
    for (const item of items) if (item) held.push(item);
    if (next === undefined || items.length === 0) break;
    cursor = next;
  }
  return held.slice(0, SYNC_MAX_ITEMS);
}
