import type { Stop } from '../platform/platform.ts';

/**
 * Waiting, handed in beside a clock by whoever composes the program, so that a whole day can be played on a clock
 * that jumps from timer to timer.
 */
export interface Timers {
  after(delayMs: number, run: () => void): Stop;
  every(periodMs: number, run: () => void): Stop;
}

/** Time as a whole: what it is and how to wait in it. */
export interface Clock extends Timers {
  now(): number;
}

/** The system's own timers. None of them keeps the process alive. */
export const systemTimers: Timers = {
  after(delayMs, run) {
    const timer = setTimeout(run, delayMs);
    timer.unref();
    return () => clearTimeout(timer);
  },
  every(periodMs, run) {
    const timer = setInterval(run, periodMs);
    timer.unref();
    return () => clearInterval(timer);
  },
};

export const systemClock: Clock = { ...systemTimers, now: () => Date.now() };
