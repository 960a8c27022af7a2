import { join } from 'node:path';
import { isHttpUrl, messageOf } from '@workmosaic/shared';
import { z } from 'zod';
import type { ExtensionsChannels } from '../bridge/channels/extensions.ts';
import { type Handlers, registerHandlers } from '../bridge/handlers.ts';
import type { AppHost, AppWindow, ChannelRegistry } from '../platform/platform.ts';
import type { BrowserActions } from '../sensing/index.ts';
import { replaceFile } from '../utils/atomicFile.ts';
import { raiseWindow } from '../utils/raiseWindow.ts';
import type { Slots } from '../utils/slots.ts';
import { readStoredFileSync, UnreadableFile } from '../utils/storedFile.ts';
import { systemTimers, type Timers } from '../utils/timers.ts';
import type { LocalServer } from './localServer.ts';

const FILE_NAME = 'onboarding-state.json';

export interface OnboardingHandlerDeps {
  services: Slots<{ localServer: LocalServer; browserActions: BrowserActions }>;
  getMainWindow(): AppWindow | null;
  platform: { app: { paths: Pick<AppHost['paths'], 'userData'> } };
  timers?: Timers;
}

type Channels = Extract<keyof ExtensionsChannels, `onboarding:${string}`>;

export function registerOnboardingHandlers(registry: ChannelRegistry, deps: OnboardingHandlerDeps) {
  const { services, getMainWindow, timers = systemTimers } = deps;
  const path = join(deps.platform.app.paths.userData, FILE_NAME);
  const handlers: Handlers<Channels, unknown> = {
    'onboarding:getFirstInstallComplete': () => readFirstInstallComplete(path),
    'onboarding:setFirstInstallComplete': {
      args: [z.boolean()],
      refuse: ({ message }) => ({ success: false, error: message }),
      handle: async (_sender, firstInstallComplete) => {
        try {
          const state = { firstInstallComplete, completedAt: Date.now() };
          await replaceFile(path, JSON.stringify(state, null, 2));
          return { success: true };
        } catch (error) {
          return { success: false, error: messageOf(error) };
        }
      },
    },
    'onboarding:demo:arm': {
      args: [z.object({ patterns: z.array(z.string()).optional(), beat: z.number().optional() }).optional()],
      refuse: ({ message }) => ({ ok: false, reason: message }),
      handle: (_sender, demo) => services.localServer?.armDemo(demo) ?? { ok: false, reason: 'no_server' },
    },
    'onboarding:demo:disarm': {
      args: [z.object({ closeTab: z.boolean().optional() }).optional().catch(undefined)],
      handle: (_sender, options) => {
        const server = services.localServer;
        server?.disarmDemo(options);
        return { ok: Boolean(server) };
      },
    },
    'onboarding:openDemoUrl': {
      args: [z.string().catch('')],
      handle: async (_sender, url) => {
        const browser = services.localServer?.getPrimaryExtensionBrowser() ?? null;
        const transport = browser?.toLowerCase().includes('safari') ? 'http' : 'ws';
        // The address comes from the backend, and the system could start a program for another kind of address.
        const opened = isHttpUrl(url) ? await services.browserActions?.openUrlInBrowser(browser, url) : null;
        return { success: opened?.ok ?? false, method: opened?.method ?? 'default', transport };
      },
    },
    'onboarding:bringForward': () => ({ success: raiseWindow(getMainWindow(), timers) }),
  };
  return registerHandlers(registry, handlers);
}

/** Whether this installation has been through the step after its first start. Its file is written at the end of that. */
function readFirstInstallComplete(path: string): boolean {
  try {
    return JSON.parse(`${readStoredFileSync(path)}`).firstInstallComplete === true;
  } catch (error) {
    return error instanceof UnreadableFile;
  }
}
