/** When an application's window is read: the rules, over what is known of it. */

import { TASK_INFERENCE_CONFIG } from '@workmosaic/shared';
import type { ReadCause } from '../typedLines/index.ts';

export const REFRESH_MS = TASK_INFERENCE_CONFIG.APP_TEXT_REFRESH_SEC * 1000;
export const DEGRADED_RETRY_MS = 5000;
export const DEGRADED_RETRY_MAX_MS = 30_000;

const SIGNAL_WHY: ReadonlyMap<string, ReadCause> = new Map([
  ['typing', 'view'],
  ['cleared', 'sent'],
  ['busy', 'sent'],
  ['announce', 'finished'],
]);
const WHY_RANK: readonly (ReadCause | null)[] = [null, 'view', 'sent', 'finished'];

/** What a read is known to have shown. */
export interface SeenView {
  /** The window's `lastingTitle`. */
  view: string;
  /** Whether that title names a conversation: many applications show all of theirs under their own name. */
  isNamed: boolean;
  /** How many views had been opened when the read began. */
  viewsOpened: number;
}

export interface AppTextCacheEntry extends SeenView {
  /** Null when the view showed no more than its conversation's title, or nothing at all. */
  text: string | null;
  convo: string | null;
  /** When the read began. */
  at: number;
}

export interface ReadHistory {
  latest: AppTextCacheEntry | null;
  /** The degraded reads since the last good one, and when the latest began. */
  degraded: { n: number; at: number } | null;
  /** The view at the last tick, and when a read was last tried. */
  tickView: string | null;
  kickedView: string;
  /** How often the application's watcher has told that another view was opened. */
  viewsOpened: number;
}

/** "WhatsApp" names the program "WhatsApp.Root", and none of its conversations. */
export function isNamedView(view: string, appName: string): boolean {
  return view !== '' && !`${appName.toLowerCase()}.`.startsWith(`${view.toLowerCase()}.`);
}

export function isSameView(a: SeenView | null, b: SeenView): boolean {
  return a !== null && a.view === b.view && (b.isNamed || a.viewsOpened === b.viewsOpened);
}

/**
 * Whether something else was opened since the latest read, under a title that doesn't tell whether it is another
 * conversation.
 */
export function isInDoubt({ latest, viewsOpened }: ReadHistory): boolean {
  return latest !== null && !latest.isNamed && latest.viewsOpened !== viewsOpened;
}

/** Notes the view of this tick, and answers why a read is due, if one is. */
export function noteTick(history: ReadHistory, view: string, now: number): 'title' | 'poll' | null {
  // A title that changes from tick to tick is being typed.
  const hasSwitched = view === history.tickView && view !== history.kickedView;
  history.tickView = view;
  if (hasSwitched) {
    history.degraded = null;
    return 'title';
  }
  const { latest, degraded } = history;
  if (degraded && isWithin(now, degraded.at, retryWaitMs(degraded.n))) return null;
  // An earlier read of another conversation doesn't count for this one, which could not be read so far.
  const isElsewhere = isInDoubt(history) || (degraded !== null && latest?.view !== view);
  return latest && !isElsewhere && isWithin(now, latest.at, REFRESH_MS) ? null : 'poll';
}

export function noteDegraded(history: ReadHistory, at: number): void {
  history.degraded = { n: (history.degraded?.n ?? 0) + 1, at };
}

function retryWaitMs(degradedReads: number): number {
  return Math.min(DEGRADED_RETRY_MAX_MS, DEGRADED_RETRY_MS * 2 ** (degradedReads - 1));
}

/**
 * Whether two instants lie less than a period apart. In either direction, since a clock that was set back must not
 * make a wait last.
 */
export function isWithin(now: number, then: number, periodMs: number): boolean {
  return Math.abs(now - then) < periodMs;
}

/** Typing asks for a read only in a view that was opened and not read since. */
export function whyOfSignal(signal: string, isViewUnread: boolean): ReadCause | null {
  return signal === 'typing' && !isViewUnread ? null : (SIGNAL_WHY.get(signal) ?? null);
}

export function strongerWhy(known: ReadCause | null, why: ReadCause): ReadCause {
  return known && WHY_RANK.indexOf(known) > WHY_RANK.indexOf(why) ? known : why;
}
