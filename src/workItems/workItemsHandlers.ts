import { failed, ONE_DAY_MS } from '@workmosaic/shared';
import { z } from 'zod';
import type { WorkItemsChannels } from '../bridge/channels/workItems.ts';
import { registerHandlers } from '../bridge/handlers.ts';
import type { ChannelRegistry } from '../platform/platform.ts';
import type { Slots } from '../utils/slots.ts';
import { EMPTY_POOL } from './candidatePool.ts';
import type { WorkItems } from './createWorkItems.ts';

/** The most days between the first and the last day of a range. */
const MAX_RANGE_DAYS = 31;
const MAX_GROUP_KEY_CHARS = 64;

const NO_STATE = { connections: [], pool: { count: 0, hash: '' } };

export interface WorkItemsHandlerDeps {
  services: Slots<{ workItems: WorkItems; authManager: { getCurrentUser(): { id: string } | null } }>;
  now(): number;
}

const dayRange = z
  .object({ fromDate: z.iso.date(), toDate: z.iso.date() })
  .refine(({ fromDate, toDate }) => fromDate <= toDate);

export function registerWorkItemsHandlers(registry: ChannelRegistry, deps: WorkItemsHandlerDeps) {
  const signedInId = () => deps.services.authManager?.getCurrentUser()?.id;

  function ownLedger() {
    const scopeUserId = signedInId();
    const ledger = deps.services.workItems?.getLedger();
    return scopeUserId && ledger ? { scopeUserId, ledger } : null;
  }

  return registerHandlers<keyof WorkItemsChannels, unknown>(registry, {
    'workItems:linksForRange': {
      args: [dayRange],
      refuse: () => ({ ...failed('bad_range'), links: [] }),
      handle: (_sender, { fromDate, toDate }) => {
        const own = ownLedger();
        if (!own) return { success: true, links: [] };
        if (Date.parse(toDate) - Date.parse(fromDate) > MAX_RANGE_DAYS * ONE_DAY_MS) {
          return { ...failed('range_too_large'), links: [] };
        }
        const { data, ...outcome } = own.ledger.linksForRange({
          scopeUserId: own.scopeUserId,
          fromDate,
          toDate,
        });
        return { ...outcome, links: data };
      },
    },

    'workItems:unlinkGroup': {
      args: [z.object({ groupKey: z.string().min(1).max(MAX_GROUP_KEY_CHARS) })],
      refuse: () => failed('bad_group'),
      handle: (_sender, { groupKey }) => {
        const own = ownLedger();
        if (!own) return failed('unavailable');
        const result = own.ledger.unlinkGroup({ scopeUserId: own.scopeUserId, groupKey, at: deps.now() });
        return result.success ? { success: true, ...result.data } : result;
      },
    },

    'workItems:getState': () => {
      const { workItems } = deps.services;
      if (!workItems) return { success: true, ...NO_STATE };
      try {
        const pool = workItems.getPool();
        // After a change of account, the pool belongs to the previous person until the next sync.
        const { items, hash } = pool.user_id === signedInId() ? pool : EMPTY_POOL;
        return {
          success: true,
          connections: workItems.getConnections(),
          pool: { count: items.length, hash },
          installUrls: workItems.getInstallUrls(),
        };
      } catch (error) {
        return { ...failed(error), ...NO_STATE };
      }
    },

    'workItems:connect': {
      args: [z.object({ source: z.string(), workspaceId: z.string().optional().catch(undefined) })],
      refuse: () => failed('bad_source'),
      handle: (_sender, { source, workspaceId }) =>
        deps.services.workItems?.connect(source, { workspaceId }) ?? failed('unavailable'),
    },

    'workItems:disconnect': {
      args: [z.object({ source: z.string() })],
      refuse: () => failed('bad_source'),
      handle: (_sender, { source }) => {
        try {
          return deps.services.workItems?.disconnect(source) ?? failed('unavailable');
        } catch (error) {
          return failed(error);
        }
      },
    },

    'workItems:sync': async () => {
      await deps.services.workItems?.kick();
      return { success: true };
    },
  });
}
