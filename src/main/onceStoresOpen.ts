import type { AppWindow, ChannelRegistry } from '../platform/platform.ts';
import type { Slots } from '../utils/slots.ts';

interface Store {
  readonly isOpening: boolean;
  opened(): Promise<void>;
}

interface StoresDeps {
  services: Slots<{
    taskEventStore: Store;
    blockStore: Store;
    /** Built once the stores are open for the first time. */
    statsCache: unknown;
  }>;
  /** Settles once the start is over. */
  whenStarted(): Promise<void>;
}

/**
 * Has the requests of a feature wait for the stores while the start opens them, and while a damaged one is mended.
 * Answered before that, pages would take days of work for empty ones, and corrections would be lost.
 */
export const onceStoresOpen =
  <Deps, Channel extends string>(
    register: (registry: ChannelRegistry, deps: Deps) => Channel[],
    { exceptFor = [] }: { exceptFor?: readonly NoInfer<Channel>[] } = {},
  ) =>
  (registry: ChannelRegistry, deps: Deps & StoresDeps): Channel[] => {
    const { services } = deps;
    const stores = () => [services.taskEventStore, services.blockStore].filter((store) => !!store);
    const answerOnceOpen = async (answer: () => unknown): Promise<unknown> => {
      // A window may be there before the stores are.
      if (!services.statsCache) await deps.whenStarted();
      await Promise.all(stores().map((store) => store.opened()));
      const [result] = await Promise.allSettled([(async () => answer())()]);
      // The request itself has met the damage.
      if (stores().some(({ isOpening }) => isOpening)) return answerOnceOpen(answer);
      if (result.status === 'rejected') throw result.reason;
      return result.value;
    };
    return register(
      {
        listen: (channel, listener) => registry.listen(channel, listener),
        handle(channel, handler) {
          const waiting = (sender: AppWindow, ...args: unknown[]) =>
            answerOnceOpen(() => handler(sender, ...args));
          registry.handle(channel, exceptFor.some((name) => name === channel) ? handler : waiting);
        },
      },
      deps,
    );
  };
