import { z } from 'zod';
import { registerHandlers } from '../bridge/handlers.ts';
import type { ChannelRegistry } from '../platform/platform.ts';
import type { BlockStore } from './blockStore.ts';
import { type Account, mayUseOwnRows, signedInUser } from './signedInUser.ts';
import type { StatsCache } from './statsCache.ts';

type StatsChannel =
  | 'stats:getSnapshot'
  | 'stats:getBlockHistory'
  | 'stats:fetchRange'
  | 'stats:fetchPage'
  | 'stats:getDayBlocks';

export interface StatsHandlerDeps {
  getStatsCache():
    | Pick<
        StatsCache,
        | 'isPrimed'
        | 'prime'
        | 'getSnapshot'
        | 'fetchTimelinePart'
        | 'fetchBlockHistory'
        | 'fetchRange'
        | 'fetchPage'
      >
    | null
    | undefined;
  getAuthManager(): Account | null | undefined;
  getBlockStore(): Pick<BlockStore, 'ensureUser' | 'selectByLocalDate' | 'getUnblockDay'> | null | undefined;
}

const NO_ROWS = { blockEvents: [], taskEvents: [], unblockDays: [] };
const NO_CACHE = 'cache_not_initialized';
const noBlocks = (error: string) => ({ rows: [], unblockDay: null, error });

const Instant = z.string().refine((text) => !Number.isNaN(Date.parse(text)), 'names no instant');

export function registerStatsHandlers(registry: ChannelRegistry, deps: StatsHandlerDeps) {
  return registerHandlers<StatsChannel, unknown>(registry, {
    'stats:getSnapshot': {
      args: [
        z
          .object({ since: Instant.optional(), before: Instant.optional(), revision: z.number().optional() })
          .optional(),
      ],
      handle: async (_sender, part) => {
        const cache = deps.getStatsCache();
        const none = { ...NO_ROWS, lifetimeCount: 0, isPrimed: false };
        if (!cache) return { ...none, userId: null };
        if (!part && !cache.isPrimed) await cache.prime();
        const answer = part ? { ...none, ...(await cache.fetchTimelinePart(part)) } : cache.getSnapshot();
        // Whose rows these are, so that a page can drop an answer from before an account switch.
        return { ...answer, userId: signedInUser(deps.getAuthManager())?.id ?? null };
      },
    },
    'stats:getBlockHistory': () => {
      const cache = deps.getStatsCache();
      if (!cache) throw new Error(NO_CACHE);
      return cache.fetchBlockHistory();
    },
    'stats:fetchRange': {
      args: [
        z.object({
          from: Instant,
          to: Instant,
          cacheKey: z.string().optional(),
          blocksOnly: z.boolean().optional(),
        }),
      ],
      refuse: ({ message }) => ({ ...NO_ROWS, error: message }),
      async handle(_sender, { blocksOnly, ...range }) {
        const answer = await deps.getStatsCache()?.fetchRange(range);
        if (!answer) return { ...NO_ROWS, error: NO_CACHE };
        return blocksOnly ? { ...answer, taskEvents: [] } : answer;
      },
    },
    'stats:fetchPage': {
      args: [z.object({ table: z.string(), before: z.string(), limit: z.number().optional() })],
      refuse: ({ message }) => ({ rows: [], error: message }),
      handle: (_sender, page) => deps.getStatsCache()?.fetchPage(page) ?? { rows: [], error: NO_CACHE },
    },
    'stats:getDayBlocks': {
      args: [z.string().min(1)],
      refuse: () => noBlocks('unavailable'),
      handle: async (_sender, localDate) => {
        const blockStore = deps.getBlockStore();
        if (!blockStore) return noBlocks('unavailable');
        const authManager = deps.getAuthManager();
        if (!(await mayUseOwnRows(authManager))) return noBlocks('not_authenticated');
        const user = signedInUser(authManager);
        if (!user || !blockStore.ensureUser(user.id)) return noBlocks('no_user_id');
        const { data, error } = blockStore.selectByLocalDate(localDate);
        return { rows: data, unblockDay: blockStore.getUnblockDay(localDate), error: error?.message ?? null };
      },
    },
  });
}
