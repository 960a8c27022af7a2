import { z } from 'zod';
import { registerHandlers } from '../bridge/handlers.ts';
import type { ChannelRegistry } from '../platform/platform.ts';
import type { Slots } from '../utils/slots.ts';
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
  services: Slots<{
    statsCache: Pick<
      StatsCache,
      | 'isPrimed'
      | 'prime'
      | 'getSnapshot'
      | 'fetchTimelinePart'
      | 'fetchBlockHistory'
      | 'fetchRange'
      | 'fetchPage'
    >;
    authManager: Account;
    blockStore: Pick<BlockStore, 'ensureUser' | 'selectByLocalDate' | 'getUnblockDay'>;
  }>;
}

const NO_ROWS = { blockEvents: [], taskEvents: [], unblockDays: [] };
const NO_CACHE = 'cache_not_initialized';
const noBlocks = (error: string) => ({ rows: [], unblockDay: null, error });

const Instant = z.string().refine((text) => !Number.isNaN(Date.parse(text)), 'names no instant');

export function registerStatsHandlers(registry: ChannelRegistry, { services }: StatsHandlerDeps) {
  return registerHandlers<StatsChannel, unknown>(registry, {
    'stats:getSnapshot': {
      args: [
        z
          .object({ since: Instant.optional(), before: Instant.optional(), revision: z.number().optional() })
          .optional(),
      ],
      handle: async (_sender, part) => {
        const cache = services.statsCache;
        const none = { ...NO_ROWS, lifetimeCount: 0, isPrimed: false };
        if (!cache) return { ...none, userId: null };
        if (!part && !cache.isPrimed) await cache.prime();
        const answer = part ? { ...none, ...(await cache.fetchTimelinePart(part)) } : cache.getSnapshot();
        // Whose rows these are, so that a page can drop an answer from before an account switch.
        return { ...answer, userId: signedInUser(services.authManager)?.id ?? null };
      },
    },
    'stats:getBlockHistory': () => {
      const cache = services.statsCache;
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
        const answer = await services.statsCache?.fetchRange(range);
        if (!answer) return { ...NO_ROWS, error: NO_CACHE };
        return blocksOnly ? { ...answer, taskEvents: [] } : answer;
      },
    },
    'stats:fetchPage': {
      args: [z.object({ table: z.string(), before: z.string(), limit: z.number().optional() })],
      refuse: ({ message }) => ({ rows: [], error: message }),
      handle: (_sender, page) => services.statsCache?.fetchPage(page) ?? { rows: [], error: NO_CACHE },
    },
    'stats:getDayBlocks': {
      args: [z.string().min(1)],
      refuse: () => noBlocks('unavailable'),
      handle: async (_sender, localDate) => {
        const { authManager, blockStore } = services;
        if (!blockStore) return noBlocks('unavailable');
        if (!(await mayUseOwnRows(authManager))) return noBlocks('not_authenticated');
        const user = signedInUser(authManager);
        if (!user || !blockStore.ensureUser(user.id)) return noBlocks('no_user_id');
        const { data, error } = blockStore.selectByLocalDate(localDate);
        return { rows: data, unblockDay: blockStore.getUnblockDay(localDate), error: error?.message ?? null };
      },
    },
  });
}
