import { isHttpUrl } from '@workmosaic/shared';
import { z } from 'zod';
import type { ExtensionDiskStatus, ExtensionsChannels } from '../bridge/channels/extensions.ts';
import { type Handlers, registerHandlers } from '../bridge/handlers.ts';
import type { AppHost, ChannelRegistry, NativeAddons } from '../platform/platform.ts';
import type { BrowserActions } from '../sensing/index.ts';
import type { Slots } from '../utils/slots.ts';
import { markBrowserOpenedForInstall } from './browserAttribution.ts';
import { probeExtensionDisk } from './extensionDiskProbe.ts';
import type { ExtensionManager } from './extensionManager.ts';
import type { LocalServer } from './localServer.ts';
import { getSafariExtensionState, openSafariExtensionPreferences } from './safariExtension.ts';

export interface ExtensionHandlerDeps {
  services: Slots<{
    localServer: LocalServer;
    extensionManager: ExtensionManager;
    browserActions: BrowserActions;
  }>;
  platform: { app: Pick<AppHost, 'os' | 'env' | 'paths'>; addons: Pick<NativeAddons, 'load'> };
  /** The local server's clock, by which it later checks how old an install is. */
  now?(): number;
}

const NO_LINK = 'No install link provided';

type Channels = Extract<keyof ExtensionsChannels, `extensions:${string}`>;

export function registerExtensionHandlers(registry: ChannelRegistry, deps: ExtensionHandlerDeps) {
  const { services } = deps;
  const safari = { os: deps.platform.app.os, addons: deps.platform.addons };
  const handlers: Handlers<Channels, unknown> = {
    'extensions:fetch': async () => (await services.extensionManager?.fetchExtensions()) ?? [],
    'extensions:getCached': () => services.extensionManager?.getCachedExtensions() ?? [],
    'extensions:getConnected': () => services.localServer?.getConnectedExtensions() ?? [],
    'extensions:getDetectedBrowsers': () => services.extensionManager?.getDetectedBrowsers() ?? [],
    'extensions:getUnclaimedBrowsers': () => services.localServer?.getUnclaimedBrowsers() ?? [],
    'extensions:getInstalledBrowsers': () => services.browserActions?.detectInstalledBrowsers() ?? [],
    'extensions:openSafariPreferences': () => openSafariExtensionPreferences(safari),
    'extensions:getDiskStatus': () => diskStatus(deps),

    'extensions:openInstall': {
      args: [z.object({ browser: z.string().catch(''), installLink: z.string().catch('') })],
      refuse: () => ({ success: false, error: NO_LINK }),
      handle: async (_sender, { browser, installLink }) => {
        markBrowserOpenedForInstall(browser, deps.now?.());
        if (!installLink) return { success: false, error: NO_LINK };
        // The link comes from the backend, and the system could start a program for another kind of address.
        if (!isHttpUrl(installLink)) return { success: false, error: 'Not a web address' };
        const actions = services.browserActions;
        return actions
          ? actions.openInstallInBrowser(browser, installLink)
          : { success: false, error: 'unavailable' };
      },
    },
  };
  return registerHandlers(registry, handlers);
}

function diskStatus({ platform: { app, addons } }: ExtensionHandlerDeps): ExtensionDiskStatus {
  try {
    const status = probeExtensionDisk({ platform: app.os, homedir: app.paths.home, env: app.env });
    const { found, enabled } = getSafariExtensionState({ os: app.os, addons });
    return found ? { ...status, Safari: { installed: true, enabled } } : status;
  } catch (error) {
    console.error('[IPC] Could not look for installed extensions:', error);
    return {};
  }
}
