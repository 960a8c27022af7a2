import type { Timers } from './timers.ts';

/** What `within` answers when the limit came first. */
export const TIMED_OUT = Symbol('timed out');

/** Unlike `systemTimers` it keeps the process alive: what follows the wait, a quit's last steps say, has to run. */
const processTimer: Pick<Timers, 'after'> = {
  after(delayMs, run) {
    const timer = setTimeout(run, delayMs);
    return () => clearTimeout(timer);
  },
};

/** Waits for the work's answer or failure, but no longer than this. The work goes on by itself. */
export async function within<Work>(
  limitMs: number,
  work: Work,
  timers = processTimer,
): Promise<Awaited<Work> | typeof TIMED_OUT> {
  let stopTimer = () => {};
  const limit = new Promise<typeof TIMED_OUT>((resolve) => {
    stopTimer = timers.after(limitMs, () => resolve(TIMED_OUT));
  });
  try {
    return await Promise.race([work, limit]);
  } finally {
    stopTimer();
  }
}
