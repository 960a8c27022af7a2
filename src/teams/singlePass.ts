/**
 * Runs one pass at a time. Whatever is asked for during a pass becomes one more pass after it, with the wishes
 * merged. `run` must not fail.
 */
export function createSinglePass<Wish>(
  run: (wish: Wish) => Promise<void>,
  merge: (a: Wish, b: Wish) => Wish,
) {
  let current: Promise<void> | null = null;
  let queued: { wish: Wish; waiters: (() => void)[] } | null = null;

  function start(wish: Wish): Promise<void> {
    current = run(wish).then(() => {
      const next = queued;
      current = null;
      queued = null;
      if (next) void start(next.wish).then(() => release(next.waiters));
    });
    return current;
  }

  function release(waiters: readonly (() => void)[]): void {
    for (const resolve of waiters) resolve();
  }

  return {
    /** Dropped while a pass runs. */
    tick: (wish: Wish): Promise<void> => (current ? Promise.resolve() : start(wish)),

    /** Ends with the pass that serves it. */
    kick(wish: Wish): Promise<void> {
      if (!current) return start(wish);
      queued = { wish: queued ? merge(queued.wish, wish) : wish, waiters: queued?.waiters ?? [] };
      const { waiters } = queued;
      return new Promise((resolve) => waiters.push(resolve));
    },

    dropQueued(): void {
      release(queued?.waiters ?? []);
      queued = null;
    },
  };
}
