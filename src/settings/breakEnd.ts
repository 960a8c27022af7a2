import { ONE_MINUTE_MS, type Settings } from '@workmosaic/shared';
import type { CommandRouter } from '../commands/index.ts';
import type { Stop } from '../platform/platform.ts';
import { LONGEST_STEP_MS, setBackBy, type Timers } from '../utils/timers.ts';

/** With the minutes that the break lasted. */
type OnEnd = (durationMinutes: number | null) => unknown;

interface BreakOwner {
  readonly settings: Settings;
  readonly commandRouter: Pick<CommandRouter, 'broadcastSettings'>;
  now(): number;
  isOnBreak(): boolean;
  endBreak(): Promise<void>;
  update(changes: Pick<Settings, 'current_break'>): Promise<void>;
}

/** Ends the running break at its moment of the wall clock. */
export class BreakEnd {
  readonly #owner: BreakOwner;
  readonly #timers: Timers;
  #stop: Stop | null = null;

  constructor(owner: BreakOwner, timers: Timers) {
    this.#owner = owner;
    this.#timers = timers;
  }

  /** Picks up a break that was running when the program last ended; one that is over by now is cleared. */
  async resume(onEnd: OnEnd): Promise<void> {
    const { current_break } = this.#owner.settings;
    if (!current_break) return;
    if (this.#owner.isOnBreak()) this.schedule(current_break.end_time, onEnd);
    else await this.#owner.endBreak();
  }

  /** In place of the end that was set before. Does nothing for a moment that has passed. */
  schedule(endMs: number, onEnd: OnEnd): void {
    this.clear();
    const { current_break } = this.#owner.settings;
    const longestMs = (current_break?.duration ?? Number.POSITIVE_INFINITY) * ONE_MINUTE_MS;
    // With more left than it ever lasted, the clock was set back while the program was off.
    const soonestMs = Math.min(endMs, this.#owner.now() + longestMs);
    if (soonestMs > this.#owner.now()) this.#wait(soonestMs, onEnd);
    if (soonestMs < endMs) void this.#move(soonestMs);
  }

  /** Answers whether a break was running. */
  clear(): boolean {
    const stop = this.#stop;
    this.#stop = null;
    stop?.();
    return stop !== null;
  }

  #wait(endMs: number, onEnd: OnEnd): void {
    const stepEndsMs = Math.min(endMs, this.#owner.now() + LONGEST_STEP_MS);
    this.#stop = this.#timers.after(stepEndsMs - this.#owner.now(), () => {
      this.#stop = null;
      const nowEndsMs = endMs - setBackBy(stepEndsMs, this.#owner.now());
      if (nowEndsMs <= this.#owner.now()) return void this.#end(onEnd);
      this.#wait(nowEndsMs, onEnd);
      if (nowEndsMs < endMs) void this.#move(nowEndsMs);
    });
  }

  /** The clock was set back: the break keeps its length. */
  async #move(end_time: number): Promise<void> {
    const { current_break: current } = this.#owner.settings;
    if (!current) return;
    const start_time = end_time - current.duration * ONE_MINUTE_MS;
    const current_break = { ...current, start_time, end_time };
    await this.#owner.update({ current_break });
    this.#owner.commandRouter.broadcastSettings({ current_break });
  }

  async #end(onEnd: OnEnd): Promise<void> {
    const duration = this.#owner.settings.current_break?.duration ?? null;
    await this.#owner.endBreak();
    try {
      await onEnd(duration);
    } catch (error) {
      console.error('[SettingsManager] End-of-break handler failed:', error);
    }
  }
}
