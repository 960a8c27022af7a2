import { activeSecondsOf, isFilledText, withoutWww } from '@workmosaic/shared';
import type { TaskEventRow } from '../bridge/storeRows.ts';
import { byText } from '../utils/byText.ts';

/** One element of a block's activity list, as captured; every field may be missing. */
export interface ThreadActivityItem {
  app?: unknown;
  url?: unknown;
  title?: unknown;
  seconds?: unknown;
  [field: string]: unknown;
}

/** A block as the timeline stores it. Fields that aren't listed are ignored. */
export interface ThreadRow {
  local_date?: string | null;
  title?: string | null;
  description?: unknown;
  /** A list, or its JSON text. */
  activity?: unknown;
  /** Active seconds that the caller has resolved already. */
  sec?: unknown;
  active_seconds?: unknown;
  duration_minutes?: unknown;
}

/** The chat, channel, document or page that work happened in. */
export interface Artifact {
  key: string;
  kind: 'app' | 'web';
  /** The application's name, or the page's host. */
  source: string;
  title: string;
  /** The key is the source alone: no title told one thing there from another. */
  bare: boolean;
}

/** One piece of work, held together by where it happened; its task labels may change from block to block. */
export interface WorkThread {
  key: string;
  kind: Artifact['kind'];
  source: string;
  sec: number;
  blocks: number;
  /** Seconds by local day. */
  days: Map<string, number>;
  /** Seconds by task label. */
  labels: Map<string, number>;
  /** The description of the longest block that held nothing else. */
  rep: string | null;
}

export interface ThreadsResult {
  threads: WorkThread[];
  /** Every thread that isn't listed. */
  folded: WorkThread[];
  /** Time of blocks that name no artifact, however long each is. */
  glanceSec: number;
}

export const LIST_CAP = 60;

const LONG_RUN_SEC = 900;
const UNTITLED = 'Untitled task';

/** Zero-width and direction marks, which titles and names carry without being different for it. */
const INVISIBLE_RE = /[\u200B-\u200F\u2060\uFEFF]/g;

const ENTITIES: readonly [RegExp, string][] = [
  [/&amp;/g, '&'],
  [/&#39;|&apos;/g, "'"],
  [/&quot;/g, '"'],
  [/&lt;/g, '<'],
  [/&gt;/g, '>'],
];

/** Whether the work came back or ran long. */
export function RECURRING(thread: WorkThread): boolean {
  return thread.days.size >= 2 || thread.blocks >= 3 || thread.sec >= LONG_RUN_SEC;
}

export function stripInvisible(text: unknown): string {
  return String(text ?? '')
    .replace(INVISIBLE_RE, '')
    .trim();
}

/** What stays the same of a captured title: no unread counts, no account names, no encoded characters. */
export function normalizeTitle(text: unknown): string {
  let title = stripInvisible(text);
  for (const [entity, character] of ENTITIES) title = title.replace(entity, character);
  return title
    .replace(/^\(\d+\)\s*/, '')
    .replace(/ - \S*@\S* - (?:[^-]+ Mail|Gmail)$/, '')
    .replace(/^Inbox \([\d,]+\)$/, 'Inbox')
    .trim();
}

function hostOf(address: string): string {
  if (!URL.canParse(address)) return stripInvisible(address);
  return withoutWww(new URL(address).hostname);
}

function isObject(value: unknown): value is ThreadActivityItem {
  return typeof value === 'object' && value !== null;
}

/** Names the artifact of an activity item, or null when it names none. */
export function artifactKey(item: unknown): Artifact | null {
  if (!isObject(item)) return null;
  if (isFilledText(item.app)) {
    const source = stripInvisible(item.app);
    const captured = normalizeTitle(item.title);
    // The application's name stands in for a window title that wasn't captured.
    return artifact('app', source, captured === source ? '' : captured);
  }
  if (isFilledText(item.url)) return artifact('web', hostOf(item.url), normalizeTitle(item.title));
  return null;
}

function artifact(kind: Artifact['kind'], source: string, title: string): Artifact | null {
  if (source === '') return null;
  const bare = title === '';
  return { key: bare ? source : `${source} · ${title}`, kind, source, title, bare };
}

/** The item that most of a block's time went to; the first listed of equals. */
export function primaryItem(activity: unknown): ThreadActivityItem | null {
  let primary: ThreadActivityItem | null = null;
  for (const item of Array.isArray(activity) ? activity : []) {
    if (isObject(item) && (primary === null || secondsOfItem(item) > secondsOfItem(primary))) primary = item;
  }
  return primary;
}

/** The document, chat or page, or else the site or application, in which most of a row happened. */
export const placeOf = ({ activity, surfaces }: Pick<TaskEventRow, 'activity' | 'surfaces'>): string | null =>
  artifactKey(primaryItem(activity))?.key ?? surfaces?.[0] ?? null;

function secondsOfItem(item: ThreadActivityItem): number {
  return Number(item.seconds ?? 0) || 0;
}

function activityOf(row: ThreadRow): unknown[] {
  let activity = row.activity;
  if (isFilledText(activity)) {
    try {
      activity = JSON.parse(activity);
    } catch {
      return [];
    }
  }
  return Array.isArray(activity) ? activity : [];
}

function addTo(sums: Map<string, number>, key: string, sec: number): void {
  sums.set(key, (sums.get(key) ?? 0) + sec);
}

function longestFirst(a: WorkThread, b: WorkThread): number {
  return b.sec - a.sec || byText(a.key, b.key);
}

/** Groups blocks by the artifact that most of each one's time went to. No second is dropped or counted twice. */
export function buildThreads(
  rows: readonly ThreadRow[] | null | undefined,
  { list = RECURRING, cap = LIST_CAP }: { list?: (thread: WorkThread) => boolean; cap?: number } = {},
): ThreadsResult {
  const byKey = new Map<string, WorkThread>();
  const longestDescribedSec = new Map<string, number>();
  let glanceSec = 0;
  for (const row of rows ?? []) {
    const sec = typeof row.sec === 'number' ? row.sec : activeSecondsOf(row);
    if (!(sec > 0)) continue;
    const activity = activityOf(row);
    const place = artifactKey(primaryItem(activity));
    if (place === null) {
      glanceSec += sec;
      continue;
    }
    const { key, kind, source } = place;
    let thread = byKey.get(key);
    if (thread === undefined) {
      thread = { key, kind, source, sec: 0, blocks: 0, days: new Map(), labels: new Map(), rep: null };
      byKey.set(key, thread);
    }
    thread.sec += sec;
    thread.blocks += 1;
    addTo(thread.days, String(row.local_date ?? ''), sec);
    addTo(thread.labels, stripInvisible(row.title) || UNTITLED, sec);
    const description = typeof row.description === 'string' ? row.description.trim() : '';
    if (description !== '' && sec > (longestDescribedSec.get(key) ?? 0) && isPure(activity, key)) {
      longestDescribedSec.set(key, sec);
      thread.rep = description;
    }
  }
  const all = [...byKey.values()].sort(longestFirst);
  const threads = all.filter(list).slice(0, cap);
  const listed = new Set(threads);
  return { threads, folded: all.filter((thread) => !listed.has(thread)), glanceSec };
}

/** A description is written for a whole block: it may speak for a thread only when the block held nothing else. */
function isPure(activity: readonly unknown[], key: string): boolean {
  return activity.filter(isObject).every((item) => artifactKey(item)?.key === key);
}

export function foldBySource(threads: readonly WorkThread[]): { source: string; n: number; sec: number }[] {
  const sources = new Map<string, { source: string; n: number; sec: number }>();
  for (const { source, sec } of threads) {
    const sum = sources.get(source) ?? { source, n: 0, sec: 0 };
    sources.set(source, { source, n: sum.n + 1, sec: sum.sec + sec });
  }
  return [...sources.values()].sort((a, b) => b.sec - a.sec || byText(a.source, b.source));
}

/** The thread that took most of each day; of equals, the one passed first. */
export function topByDay(threads: readonly WorkThread[]): Map<string, WorkThread> {
  const top = new Map<string, WorkThread>();
  for (const thread of threads) {
    for (const [day, sec] of thread.days) {
      if (sec > (top.get(day)?.days.get(day) ?? 0)) top.set(day, thread);
    }
  }
  return top;
}
