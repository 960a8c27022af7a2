import { messageOf } from '@workmosaic/shared';
import { z } from 'zod';
import { registerHandlers } from '../bridge/handlers.ts';
import type { ChannelRegistry } from '../platform/platform.ts';
import { type Account, signedInUser } from './signedInUser.ts';
import type { UserContextStore } from './userContextStore.ts';

export interface TaskContextHandlerDeps {
  getUserContextStore(): Pick<UserContextStore, 'startWithName' | 'getToEdit' | 'set'> | null | undefined;
  getAuthManager(): Pick<Account, 'getSession'> | null | undefined;
}

export function registerTaskContextHandlers(registry: ChannelRegistry, deps: TaskContextHandlerDeps) {
  return registerHandlers<'taskContext:get' | 'taskContext:set', unknown>(registry, {
    /** Fails while the text is there and can't be read: shown as none, it would be written over. */
    'taskContext:get': () => {
      const user = signedInUser(deps.getAuthManager());
      const store = deps.getUserContextStore();
      if (!user || !store) return { context: '' };
      store.startWithName(user);
      return { context: store.getToEdit(user.id) };
    },
    'taskContext:set': {
      args: [z.string().catch('')],
      handle: (_sender, text) => {
        try {
          const user = signedInUser(deps.getAuthManager());
          if (!user) return { success: false, error: 'no_user' };
          const store = deps.getUserContextStore();
          if (!store) return { success: false, error: 'not_initialized' };
          const result = store.set(user.id, text);
          return result.success ? { success: true } : { success: false, error: result.error };
        } catch (error) {
          console.error('[taskContext] set failed:', messageOf(error));
          return { success: false, error: messageOf(error) };
        }
      },
    },
  });
}
