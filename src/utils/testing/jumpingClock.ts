import type { Worker } from 'node:worker_threads';
import type { Stop } from '../../platform/platform.ts';
import type { Clock } from '../timers.ts';
import { untilIdle } from './untilIdle.ts';

interface Timer {
  dueMs: number;
  periodMs: number | null;
  run: () => void;
}

const threads = new Set<Worker>();
process.on('worker', (thread) => {
  threads.add(thread);
  thread.once('exit', () => threads.delete(thread));
});

/**
 * Time that jumps from timer to timer, so that recorded days pass in moments and always in the same order. Between
 * two timers it waits for what the first one began on disk or in a thread, and for whatever else `isBusy` tells of.
 */
export class JumpingClock implements Clock {
  #nowMs: number;
  readonly #isBusy: () => boolean;
  readonly #timers = new Set<Timer>();
  /**
   * Threads from before the clock, such as a bundler's. These stay alive and wait for more work, while the program's
   * own threads end with their one job.
   */
  readonly #olderThreads = new Set(threads);

  constructor(startMs: number, isBusy = () => false) {
    this.#nowMs = startMs;
    this.#isBusy = isBusy;
  }

  readonly now = (): number => this.#nowMs;

  after(delayMs: number, run: () => void): Stop {
    return this.#add({ dueMs: this.#nowMs + delayMs, periodMs: null, run });
  }

  every(periodMs: number, run: () => void): Stop {
    return this.#add({ dueMs: this.#nowMs + periodMs, periodMs, run });
  }

  /** Lets time pass until the instant, running every timer on the way. */
  async advanceTo(instantMs: number): Promise<void> {
    await this.#workDone();
    for (let next = this.#nextTimer(); next && next.dueMs <= instantMs; next = this.#nextTimer()) {
      this.#nowMs = Math.max(this.#nowMs, next.dueMs);
      if (next.periodMs === null) this.#timers.delete(next);
      else next.dueMs += next.periodMs;
      next.run();
      await this.#workDone();
    }
    this.#nowMs = instantMs;
  }

  /** Sets the clock, as a person or a time server does: timers keep their distance. */
  set(instantMs: number): void {
    for (const timer of this.#timers) timer.dueMs += instantMs - this.#nowMs;
    this.#nowMs = instantMs;
  }

  /** Forgets every timer, as when the process that armed them has ended. */
  dropTimers(): void {
    this.#timers.clear();
  }

  #workDone(): Promise<void> {
    return untilIdle(() => this.#isBusy() || this.#hasWorkingThreads());
  }

  #hasWorkingThreads(): boolean {
    // Nobody waits for the thread that compiles a module at its first import: it lives as long as the process.
    const isAwaited = (thread: Worker) => thread.listenerCount('error') > 0;
    return [...threads].some((thread) => !this.#olderThreads.has(thread) && isAwaited(thread));
  }

  #add(timer: Timer): Stop {
    this.#timers.add(timer);
    return () => this.#timers.delete(timer);
  }

  /** Timers due together run in the order in which they were armed. */
  #nextTimer(): Timer | undefined {
    let next: Timer | undefined;
    for (const timer of this.#timers) if (!next || timer.dueMs < next.dueMs) next = timer;
    return next;
  }
}
