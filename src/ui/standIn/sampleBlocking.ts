import { DESKTOP_DEFAULTS, ONE_DAY_MS, type Settings } from '@workmosaic/shared';
import type { BlockerClassification } from '../../bridge/channels/blocking.ts';
import type { BlockRow } from '../../bridge/storeRows.ts';
import { addLocalDays, hostDateKey } from '../time/index.ts';
import { SAMPLE_USER, sampleBlocks } from './sampleDays.ts';

const HISTORY_DAYS = 90;
const MOST_ROWS = 30_000;
const LONG_NAME = 'Weltraumhandelssimulation Deluxe – Sammleredition mit allen Erweiterungen (Vorabversion)';
const LONG_RULE =
  'Live scores, transfer rumours and match reports of any league, and every discussion of them, unless a customer of ours is the subject and I am preparing a call with them. ';

const ordinary: Partial<Settings> = {
  static_block_list: ['steam', 'x.com', 'youtube.com/shorts', 'reddit.com'],
  subjective_block_list: ['Games', 'Sports news and scores', 'Shopping'],
  website_allowlist: ['docs.example.com'],
  no_scan_list: [
    { app: 'spotify', label: 'Spotify', isDefault: false },
    ...['chrome', 'safari'].map((app) => ({ app, label: 'Browsers', isDefault: true, nonRemovable: true })),
    ...['Finder', 'Terminal'].map((label) => ({ app: label.toLowerCase(), label, isDefault: true })),
  ],
  schedule: { startTime: 540, endTime: 1050, days: ['Mon', 'Tue', 'Wed', 'Thu', 'Fri'] },
  unlock_phrases: ['I accept what opening this costs me'],
  today_blocked_count: 5,
  blocks_left: 3,
  streak: 12,
};

const full: Partial<Settings> = {
  ...ordinary,
  static_block_list: [
    LONG_NAME.repeat(2),
    ...Array.from({ length: 7 }, (_, at) => `news-${at}.example.com/feed`),
  ],
  subjective_block_list: [1, 2, 3].map((number) => `${number}. ${LONG_RULE}`),
  website_allowlist: Array.from({ length: 9 }, (_, at) => `intranet-${at}.subsidiary.example.com`),
  schedule: { startTime: 1380, endTime: 0, days: ['Sun'] },
  unlock_phrases: [
    'I know that this breaks my focus now, and I will be back at my work before the hour is over',
  ],
  lockdown_enabled: true,
  blocker_image_mode: 'memes',
  today_blocked_count: 333,
  lifetime_blocked_count: 98_765,
  blocks_left: 0,
  streak: 1234,
};

/** Further answers for the Blocks page and the blocker. */
export function blockingAnswers(state: string, theme: Settings['theme']) {
  const settings = { ...DESKTOP_DEFAULTS, ...{ ordinary, full }[state], theme };
  const fail = () => Promise.reject(new Error('It could not be read'));
  if (state === 'broken')
    return { 'settings:get': settings, 'classifier:getStatus': fail, 'blocks:getStatus': fail };
  const blockEvents = sampleBlockHistory(state);
  return {
    'settings:get': settings,
    'settings:getInstalledApps': ['Discord', 'Messages', 'Music', 'News'].map((name) => ({
      name,
      isSuggested: true,
    })),
    'blocks:getStatus': settings,
    'classifier:getStatus': {
      ai_classification_level: state === 'ordinary' ? 'app_name' : 'off',
      ai_cache_duration_minutes: 10,
    },
    'stats:getBlockHistory': {
      blockEvents,
      unblockDays: [],
      lifetimeCount: blockEvents.length,
      userId: SAMPLE_USER.id,
    },
  };
}

export function sampleVerdict(state: string): BlockerClassification {
  if (state === 'full')
    return { appName: LONG_NAME, reason: `It falls under your rule “${LONG_RULE.trim()}”` };
  return { appName: 'Steam', reason: state === 'ordinary' ? 'Steam falls under your rule “Games”.' : '' };
}

/** Ninety days of blocks, newest first: a few a day, or as many as the pages are ever given. */
function sampleBlockHistory(state: string, now = new Date()): BlockRow[] {
  const today = sampleBlocks(hostDateKey(now));
  if (state === 'full') {
    return Array.from({ length: MOST_ROWS }, (_, index) => {
      const at = new Date(now.getTime() - (index * HISTORY_DAYS * ONE_DAY_MS) / MOST_ROWS);
      const row = today[index % today.length];
      const when = { occurred_at: at.toISOString(), local_date: hostDateKey(at) };
      return { ...row, ...when, id: `block-${index}`, app_name: row.app_name && LONG_NAME };
    });
  }
  const earlier = Array.from({ length: HISTORY_DAYS }, (_, back) => {
    const day = hostDateKey(addLocalDays(now, -1 - back));
    const twice = [
      ...sampleBlocks(day),
      ...sampleBlocks(day).map((row) => ({ ...row, id: `${row.id}-again` })),
    ];
    return twice.slice(0, (back * 7 + 2) % 9);
  });
  return state === 'ordinary' ? [today, ...earlier].flat() : [];
}
