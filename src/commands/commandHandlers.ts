import { messageOf } from '@workmosaic/shared';
import { z } from 'zod';
import { registerHandlers } from '../bridge/handlers.ts';
import type { ChannelRegistry } from '../platform/platform.ts';
import type { Slots } from '../utils/slots.ts';
import type { CommandRouter } from './commandRouter.ts';
import type { Command } from './commands.ts';

interface CommandHandlerDeps {
  services: Slots<{ settingsManager: { getCommandRouter(): Pick<CommandRouter, 'dispatch'> | null } }>;
}

/** Lets pages send commands. The answer tells that a command was handed over, not what became of it. */
export function registerCommandHandlers(registry: ChannelRegistry, { services }: CommandHandlerDeps) {
  return registerHandlers<'command:dispatch', unknown>(registry, {
    'command:dispatch': {
      // The router checks commands itself and ignores whatever is none.
      args: [z.unknown()],
      handle: async (_sender, command) => {
        const { settingsManager } = services;
        if (!settingsManager) return { ok: false, error: 'SettingsManager not initialized' };
        const router = settingsManager.getCommandRouter();
        if (!router) return { ok: false, error: 'CommandRouter not initialized' };
        try {
          await router.dispatch(command as Command, {});
          return { ok: true };
        } catch (error) {
          return { ok: false, error: messageOf(error) };
        }
      },
    },
  });
}
