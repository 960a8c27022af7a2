import { messageOf } from '@workmosaic/shared';
import type { HelpMessage } from '../bridge/channels/diagnostics.ts';
import { registerHandlers } from '../bridge/channels.ts';
import type { AppHost, ChannelRegistry } from '../platform/platform.ts';
import { callEdgeFunction, type TokenHolder } from '../utils/callEdgeFunction.ts';

/** A dialog waits for the answer. */
const HELP_TIMEOUT_MS = 15_000;

export interface SupportHandlerDeps {
  platform: { app: Pick<AppHost, 'version' | 'os'> };
  getAuthManager(): TokenHolder | null | undefined;
}

export function registerSupportHandlers(registry: ChannelRegistry, deps: SupportHandlerDeps) {
  return registerHandlers<'support:sendHelpMessage', unknown>(registry, {
    'support:sendHelpMessage': async (_sender, payload) => {
      const { topic, subject, message } = (payload ?? {}) as Partial<HelpMessage>;
      const { version, os } = deps.platform.app;
      const body = { topic, subject, message, appVersion: version, platform: os };
      try {
        return await callEdgeFunction(deps.getAuthManager(), 'send-help-message', {
          body,
          timeoutMs: HELP_TIMEOUT_MS,
        });
      } catch (error) {
        return { error: messageOf(error) };
      }
    },
  });
}
