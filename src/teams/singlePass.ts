/**
 * Runs one pass at a time. All kicks during a pass are served by one more pass after it, with their options merged.
 * `run` must not fail.
 */
export class SinglePass<Options> {
  readonly #run: (options: Options) => Promise<void>;
  readonly #merge: (a: Options, b: Options) => Options;
  #current: Promise<void> | null = null;
  #queued: { options: Options; waiters: (() => void)[] } | null = null;

  constructor(run: (options: Options) => Promise<void>, merge: (a: Options, b: Options) => Options) {
    this.#run = run;
    this.#merge = merge;
  }

  /** Starts a pass, unless one is running. */
  tick(options: Options): Promise<void> {
    return this.#current ? Promise.resolve() : this.#start(options);
  }

  /** Starts a pass, or has one follow the running one. Resolves when that pass has ended. */
  kick(options: Options): Promise<void> {
    if (!this.#current) return this.#start(options);
    const queued = this.#queued;
    const waiters = queued?.waiters ?? [];
    this.#queued = { options: queued ? this.#merge(queued.options, options) : options, waiters };
    return new Promise((resolve) => waiters.push(resolve));
  }

  dropQueued(): void {
    release(this.#queued?.waiters ?? []);
    this.#queued = null;
  }

  #start(options: Options): Promise<void> {
    this.#current = this.#run(options).then(() => {
      const next = this.#queued;
      this.#current = null;
      this.#queued = null;
      if (next) void this.#start(next.options).then(() => release(next.waiters));
    });
    return this.#current;
  }
}

function release(waiters: readonly (() => void)[]): void {
  for (const resolve of waiters) resolve();
}
