import { registerHandlers } from '../bridge/channels.ts';
import type { ChannelRegistry } from '../platform/platform.ts';
import type { BlockStore } from './blockStore.ts';
import { type Account, mayUseOwnRows, signedInUser } from './signedInUser.ts';
import type { StatsCache } from './statsCache.ts';

type StatsChannel = 'stats:getSnapshot' | 'stats:fetchRange' | 'stats:fetchPage' | 'stats:getDayBlocks';

export interface StatsHandlerDeps {
  getStatsCache():
    | Pick<StatsCache, 'isPrimed' | 'prime' | 'getSnapshot' | 'fetchRange' | 'fetchPage'>
    | null
    | undefined;
  getAuthManager(): Account | null | undefined;
  getBlockStore(): Pick<BlockStore, 'ensureUser' | 'selectByLocalDate' | 'getUnblockDay'> | null | undefined;
}

const NO_ROWS = { blockEvents: [], taskEvents: [], unblockDays: [] };
const NO_CACHE = 'cache_not_initialized';

export function registerStatsHandlers(registry: ChannelRegistry, deps: StatsHandlerDeps) {
  return registerHandlers<StatsChannel, unknown>(registry, {
    'stats:getSnapshot': async () => {
      const cache = deps.getStatsCache();
      if (!cache) return { ...NO_ROWS, lifetimeCount: 0, isPrimed: false, userId: null };
      if (!cache.isPrimed) await cache.prime();
      // Whose rows these are, so that a page can drop an answer from before an account switch.
      return { ...cache.getSnapshot(), userId: signedInUser(deps.getAuthManager())?.id ?? null };
    },
    'stats:fetchRange': (_sender, range) =>
      deps.getStatsCache()?.fetchRange(range) ?? { ...NO_ROWS, error: NO_CACHE },
    'stats:fetchPage': (_sender, page) =>
      deps.getStatsCache()?.fetchPage(page) ?? { rows: [], error: NO_CACHE },
    'stats:getDayBlocks': async (_sender, localDate) => {
      const none = (error: string) => ({ rows: [], unblockDay: null, error });
      const blockStore = deps.getBlockStore();
      if (!blockStore || typeof localDate !== 'string' || localDate === '') return none('unavailable');
      const authManager = deps.getAuthManager();
      if (!(await mayUseOwnRows(authManager))) return none('not_authenticated');
      const user = signedInUser(authManager);
      if (!user || !blockStore.ensureUser(user.id)) return none('no_user_id');
      const { data, error } = blockStore.selectByLocalDate(localDate);
      return { rows: data, unblockDay: blockStore.getUnblockDay(localDate), error: error?.message ?? null };
    },
  });
}
