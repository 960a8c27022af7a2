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

/**
 * The longest wait for a moment of the wall clock, which is waited for in steps: a computer's sleep stops timers, and
 * the clock may be set meanwhile.
 */
export const LONGEST_STEP_MS = 60_000;

/** When a timer is off by more than this, somebody has set the clock. */
const CLOCK_NOISE_MS = 1000;

/** By how much the clock was set back, if it shows `nowMs` where it should at least show `expectedMs`. */
export function setBackBy(expectedMs: number, nowMs: number): number {
  const setBackMs = expectedMs - nowMs;
  return setBackMs > CLOCK_NOISE_MS ? setBackMs : 0;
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
