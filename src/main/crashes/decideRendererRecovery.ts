/** Ends of a page process that count as a crash; most are a kill or a clean exit. */
export const CRASH_REASONS: ReadonlySet<string> = new Set([
  'crashed',
  'oom',
  'abnormal-exit',
  'launch-failed',
  'integrity-failure',
]);
/** Crashes within the window below that are answered with a reload. */
export const MAIN_RELOAD_CAP = 2;
export const CRASH_WINDOW_MS = 300_000;

export type PageRole = 'main' | 'blocker' | 'other';
export type RecoveryAction = 'reload' | 'give_up' | 'close_blocker' | 'none';

export interface PageDeath {
  role: PageRole;
  reason: string;
  isQuitting: boolean;
  /** The main window's crashes so far, oldest first; kept up to date here. */
  crashTimes: number[];
  now: number;
}

export function decideRendererRecovery({
  role,
  reason,
  isQuitting,
  crashTimes,
  now,
}: PageDeath): RecoveryAction {
  if (isQuitting) return 'none';
  // Whatever ended its page: an empty window that covers the screen can't be closed.
  if (role === 'blocker') return 'close_blocker';
  if (role !== 'main' || !CRASH_REASONS.has(reason)) return 'none';
  while (crashTimes.length > 0 && crashTimes[0]! < now - CRASH_WINDOW_MS) crashTimes.shift();
  crashTimes.push(now);
  return crashTimes.length <= MAIN_RELOAD_CAP ? 'reload' : 'give_up';
}
