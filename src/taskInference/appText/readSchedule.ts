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

export interface AppTextCacheEntry {
  /** Null when the view showed only its conversation's title. */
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
  return latest && isWithin(now, latest.at, REFRESH_MS) ? null : 'poll';
}

export function noteDegraded(history: ReadHistory, at: number): void {
  history.degraded = { n: (history.degraded?.n ?? 0) + 1, at };
}

function retryWaitMs(degradedReads: number): number {
  return Math.min(DEGRADED_RETRY_MAX_MS, DEGRADED_RETRY_MS * 2 ** (degradedReads - 1));
}

/** In either direction: a clock that was set back must not make a wait last. */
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
