import { messageOf } from '@workmosaic/shared';
import { z } from 'zod';
import { registerHandlers } from '../bridge/handlers.ts';
import type { ChannelRegistry } from '../platform/platform.ts';
import type { Slots } from '../utils/slots.ts';
import { type Account, signedInUser } from './signedInUser.ts';
import type { UserContextStore } from './userContextStore.ts';

export interface TaskContextHandlerDeps {
  services: Slots<{
    userContextStore: Pick<UserContextStore, 'startWithName' | 'getToEdit' | 'set'>;
    authManager: Pick<Account, 'getSession'>;
  }>;
}

export function registerTaskContextHandlers(registry: ChannelRegistry, { services }: TaskContextHandlerDeps) {
  return registerHandlers<'taskContext:get' | 'taskContext:set', unknown>(registry, {
    /** Fails while the text is there and can't be read: shown as none, it would be written over. */
    'taskContext:get': () => {
      const user = signedInUser(services.authManager);
      const store = services.userContextStore;
      if (!user || !store) return { context: '' };
      store.startWithName(user);
      return { context: store.getToEdit(user.id) };
    },
    'taskContext:set': {
      args: [z.string().catch('')],
      handle: (_sender, text) => {
        try {
          const user = signedInUser(services.authManager);
          if (!user) return { success: false, error: 'no_user' };
          const store = services.userContextStore;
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
