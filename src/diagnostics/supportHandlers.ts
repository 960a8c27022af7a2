import { messageOf } from '@workmosaic/shared';
import { z } from 'zod';
import { registerHandlers } from '../bridge/handlers.ts';
import type { AppHost, ChannelRegistry } from '../platform/platform.ts';
import { callEdgeFunction, isEmptyAnswer, type TokenHolder } from '../utils/callEdgeFunction.ts';
import type { Slots } from '../utils/slots.ts';

/** Short, because a dialog waits for the answer. */
const HELP_TIMEOUT_MS = 15_000;

export interface SupportHandlerDeps {
  platform: { app: Pick<AppHost, 'version' | 'os'> };
  services: Slots<{ authManager: TokenHolder }>;
}

export function registerSupportHandlers(registry: ChannelRegistry, deps: SupportHandlerDeps) {
  return registerHandlers<'support:sendHelpMessage', unknown>(registry, {
    'support:sendHelpMessage': {
      args: [z.object({ topic: z.string(), subject: z.string(), message: z.string() })],
      refuse: ({ message }) => ({ error: message }),
      handle: async (_sender, help) => {
        const { version, os } = deps.platform.app;
        const body = { ...help, appVersion: version, platform: os };
        try {
          const options = { body, timeoutMs: HELP_TIMEOUT_MS };
          const { authManager } = deps.services;
          const answer = await callEdgeFunction<object>(authManager, 'send-help-message', options);
          return isEmptyAnswer(answer) ? { error: 'send_failed' } : answer;
        } catch (error) {
          return { error: messageOf(error) };
        }
      },
    },
  });
}
