/**
 * Runs one pass at a time. All kicks during a pass are served by one more pass after it, with their options merged.
 * `run` must not fail.
 */
export function createSinglePass<Options>(
  run: (options: Options) => Promise<void>,
  merge: (a: Options, b: Options) => Options,
) {
  let current: Promise<void> | null = null;
  let queued: { options: Options; waiters: (() => void)[] } | null = null;

  function start(options: Options): Promise<void> {
    current = run(options).then(() => {
      const next = queued;
      current = null;
      queued = null;
      if (next) void start(next.options).then(() => release(next.waiters));
    });
    return current;
  }

  function release(waiters: readonly (() => void)[]): void {
    for (const resolve of waiters) resolve();
  }

  return {
    /** Starts a pass, unless one is running. */
    tick: (options: Options): Promise<void> => (current ? Promise.resolve() : start(options)),

    /** Starts a pass, or has one follow the running one. Resolves when that pass has ended. */
    kick(options: Options): Promise<void> {
      if (!current) return start(options);
      queued = { options: queued ? merge(queued.options, options) : options, waiters: queued?.waiters ?? [] };
      const { waiters } = queued;
      return new Promise((resolve) => waiters.push(resolve));
    },

    dropQueued(): void {
      release(queued?.waiters ?? []);
      queued = null;
    },
  };
}
