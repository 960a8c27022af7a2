import { cutText } from '../cutText.ts';
import { isRecord } from '../fromOutside.ts';

/** One focused interval on one page, as a browser extension reports it. */
export interface ActivityEntry {
  /** Empty when the extension may not see the address; the tab is the surface then. */
  url: string;
  tab_id: number | null;
  app: string;
  title: string;
  extract_text: string;
  /** ISO 8601; a text that is no instant is left to the reader, who takes the moment of receipt. */
  focus_start: string;
  focus_end: string;
  input_active_seconds: number;
  media_active_seconds: number;
  /** True for a chunk of audible media that needed no input. */
  media_presence: boolean;
  classifier_label: string;
}

export type ActivityEntryCheck =
  { ok: true; reason: null; entry: ActivityEntry } | { ok: false; reason: string; entry: null };

const TEXT_FIELDS = ['url', 'app', 'title', 'extract_text', 'focus_start', 'focus_end'] as const;
/** Far longer than any useful title. Pages choose their titles and addresses, so both need a limit. */
export const LONGEST_TITLE = 2000;
const LONGEST = { title: LONGEST_TITLE, url: 8192, app: 200 } as const;
const SECONDS_FIELDS = ['input_active_seconds', 'media_active_seconds'] as const;

/**
 * Checks a payload from outside the program. What is left out is empty or zero; what is there has to be of its
 * kind. The reason names the field, never its content.
 */
export function validateActivityEntry(payload: unknown): ActivityEntryCheck {
  if (!isRecord(payload)) return reject('not_an_object');
  const texts = {} as Record<(typeof TEXT_FIELDS)[number], string>;
  for (const field of TEXT_FIELDS) {
    const value = payload[field] ?? '';
    if (typeof value !== 'string') return reject(`bad_${field}`);
    texts[field] = field in LONGEST ? cutText(value, LONGEST[field as keyof typeof LONGEST]) : value;
  }
  const seconds = {} as Record<(typeof SECONDS_FIELDS)[number], number>;
  for (const field of SECONDS_FIELDS) {
    const value = payload[field] ?? 0;
    if (typeof value !== 'number' || !Number.isFinite(value) || value < 0) return reject(`bad_${field}`);
    seconds[field] = value;
  }
  const tabId = payload.tab_id ?? null;
  if (tabId !== null && !(typeof tabId === 'number' && Number.isFinite(tabId))) return reject('bad_tab_id');
  if (texts.url === '' && tabId === null) return reject('no_surface');
  const label = payload.classifier_label;
  return {
    ok: true,
    reason: null,
    entry: {
      ...texts,
      ...seconds,
      tab_id: tabId,
      media_presence: payload.media_presence === true,
      classifier_label: typeof label === 'string' && label !== '' ? label : 'unknown',
    },
  };
}

function reject(reason: string): ActivityEntryCheck {
  return { ok: false, reason, entry: null };
}
