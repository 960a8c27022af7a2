import type { Stop } from '../platform/platform.ts';
import type { Timers } from '../utils/timers.ts';

/** Long waits go in steps: a computer's sleep stops timers, and the clock may be set meanwhile. */
const LONGEST_STEP_MS = 60_000;

/** When a timer is off by more than this, somebody has set the clock. */
const CLOCK_NOISE_MS = 1000;

export interface BreakEnd {
  onEnd(): void;
  /** The clock was set back: the break keeps its length, so it now ends at `endMs`. */
  onMoved(endMs: number): void;
}

/** One alarm at a moment of the wall clock; setting it anew replaces the one before. */
export class BreakEndTimer {
  readonly #now: () => number;
  readonly #timers: Timers;
  #stop: Stop | null = null;

  constructor(now: () => number, timers: Timers) {
    this.#now = now;
    this.#timers = timers;
  }

  /** Does nothing for a moment that has passed. */
  schedule(endMs: number, end: BreakEnd): void {
    this.clear();
    if (endMs > this.#now()) this.#wait(endMs, end);
  }

  /** Answers whether anything was waited for. */
  clear(): boolean {
    const stop = this.#stop;
    this.#stop = null;
    stop?.();
    return stop !== null;
  }

  #wait(endMs: number, end: BreakEnd): void {
    const leftMs = endMs - this.#now();
    const stepMs = Math.min(leftMs, LONGEST_STEP_MS);
    this.#stop = this.#timers.after(stepMs, () => {
      this.#stop = null;
      const setBackMs = endMs - this.#now() - (leftMs - stepMs);
      const isSetBack = setBackMs > CLOCK_NOISE_MS;
      const nowEndsMs = isSetBack ? endMs - setBackMs : endMs;
      if (nowEndsMs <= this.#now()) return end.onEnd();
      this.#wait(nowEndsMs, end);
      if (isSetBack) end.onMoved(nowEndsMs);
    });
  }
}
