import type { Stop } from '../platform/platform.ts';
import type { Timers } from '../utils/timers.ts';

/** Long waits go in steps: a computer's sleep stops timers, and the clock may be set meanwhile. */
const LONGEST_STEP_MS = 60_000;

/** One alarm at a moment of the wall clock; setting it anew replaces the one before. */
export class BreakEndTimer {
  private readonly now: () => number;
  private readonly timers: Timers;
  private stop: Stop | null = null;

  constructor(now: () => number, timers: Timers) {
    this.now = now;
    this.timers = timers;
  }

  /** Does nothing for a moment that has passed. */
  schedule(endMs: number, onEnd: () => void): void {
    this.clear();
    if (endMs > this.now()) this.wait(endMs, onEnd);
  }

  clear(): void {
    this.stop?.();
    this.stop = null;
  }

  private wait(endMs: number, onEnd: () => void): void {
    const step = Math.min(endMs - this.now(), LONGEST_STEP_MS);
    this.stop = this.timers.after(step, () => {
      this.stop = null;
      if (endMs > this.now()) this.wait(endMs, onEnd);
      else onEnd();
    });
  }
}
