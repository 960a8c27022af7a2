import { cutText, isRecord } from '@workmosaic/shared';
import type { AccountSession } from '../bridge/channels/auth.ts';

/** A session as an extension offers it; without an access token it offers none. */
export type OfferedSession = Partial<AccountSession> & { access_token: string };

/** The fields of a block as an extension reports it; it may send more. */
export interface BlockEvent {
  source?: string | null;
  reason?: string | null;
  confidence?: number | null;
  [field: string]: unknown;
}

const BLOCK_TEXTS = [
  'source',
  'id',
  'url',
  'app_name',
  'page_title',
  'reason',
  'active_task_title',
  'device_id',
];

/** What browsers let the parts of an extension send each other. */
export const LONGEST_MESSAGE_BYTES = 64 * 1024 * 1024;
/** Far more than is kept of any text. Pages can be of any length, and all of a text is searched for secrets. */
const LONGEST_TEXT = 20_000;

/** Far more than any message needs. */
const DEEPEST_NESTING = 32;

/**
 * JSON of any depth can be read, but not written again: once among the settings or the connections, such a value
 * would fail every later save, push and answer.
 */
export function isNestedTooDeeply(value: unknown, levelsLeft = DEEPEST_NESTING): boolean {
  if (typeof value !== 'object' || value === null) return false;
  return levelsLeft === 0 || Object.values(value).some((inner) => isNestedTooDeeply(inner, levelsLeft - 1));
}

/** What a page was reported with, each text cut to a length that can be read in no time. */
export function withCutTexts(value: unknown): unknown {
  if (typeof value === 'string') return cutText(value, LONGEST_TEXT);
  if (Array.isArray(value)) return value.map(withCutTexts);
  if (!isRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([name, inner]) => [name, withCutTexts(inner)]));
}

/** Whether the stores can keep what a block event says. Fields may be missing. */
export function isBlockEvent(payload: Record<string, unknown>): payload is BlockEvent {
  const isText = (field: string) => ['string', 'undefined'].includes(typeof (payload[field] ?? undefined));
  return BLOCK_TEXTS.every(isText) && Number.isFinite(payload.confidence ?? 0);
}

export function offeredSession(value: unknown): OfferedSession | null {
  if (!isRecord(value)) return null;
  const { access_token, refresh_token } = value;
  const isSession = typeof access_token === 'string' && access_token !== '';
  return isSession && typeof (refresh_token ?? '') === 'string' ? (value as OfferedSession) : null;
}
