import { isHttpUrl } from '@workmosaic/shared';
import { z } from 'zod';
import type { ExtensionDiskStatus, ExtensionsChannels } from '../bridge/channels/extensions.ts';
import { type Handlers, registerHandlers } from '../bridge/handlers.ts';
import type { AppHost, ChannelRegistry, NativeAddons } from '../platform/platform.ts';
import type { BrowserActions } from '../sensing/index.ts';
import { markBrowserOpenedForInstall } from './browserAttribution.ts';
import { probeExtensionDisk } from './extensionDiskProbe.ts';
import type { ExtensionManager } from './extensionManager.ts';
import type { LocalServer } from './localServer.ts';
import { getSafariExtensionState, openSafariExtensionPreferences } from './safariExtension.ts';

type Maybe<Service> = Service | null | undefined;

/** The getters are called at each request, and return null or undefined while their service is missing. */
export interface ExtensionHandlerDeps {
  getLocalServer(): Maybe<LocalServer>;
  getExtensionManager(): Maybe<ExtensionManager>;
  getBrowserActions(): Maybe<BrowserActions>;
  platform: { app: Pick<AppHost, 'os' | 'env' | 'paths'>; addons: Pick<NativeAddons, 'load'> };
  /** The local server's clock, by which it later checks how old an install is. */
  now?(): number;
}

const NO_LINK = 'No install link provided';

type Channels = Extract<keyof ExtensionsChannels, `extensions:${string}`>;

export function registerExtensionHandlers(registry: ChannelRegistry, deps: ExtensionHandlerDeps) {
  const { getLocalServer, getExtensionManager, getBrowserActions } = deps;
  const safari = { os: deps.platform.app.os, addons: deps.platform.addons };
  const handlers: Handlers<Channels, unknown> = {
    'extensions:fetch': async () => (await getExtensionManager()?.fetchExtensions()) ?? [],
    'extensions:getCached': () => getExtensionManager()?.getCachedExtensions() ?? [],
    'extensions:getConnected': () => getLocalServer()?.getConnectedExtensions() ?? [],
    'extensions:getDetectedBrowsers': () => getExtensionManager()?.getDetectedBrowsers() ?? [],
    'extensions:getUnclaimedBrowsers': () => getLocalServer()?.getUnclaimedBrowsers() ?? [],
    'extensions:getInstalledBrowsers': () => getBrowserActions()?.detectInstalledBrowsers() ?? [],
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
        const actions = getBrowserActions();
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
