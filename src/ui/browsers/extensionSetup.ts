import { toast } from 'sonner';
import type {
  ExtensionCatalogueRow,
  ExtensionConnection,
  ExtensionDiskStatus,
} from '../../bridge/channels/extensions.ts';
import { desktopApi } from '../desktopApi.ts';
import { browserNameMatches } from './names.ts';

const COPIED_NOTICE_MS = 5000;

/** The extension's state in one browser, by its live connections and profile folders. */
export function extensionIn(
  browser: string,
  connected: readonly ExtensionConnection[],
  diskStatus: ExtensionDiskStatus,
) {
  const own = connected.filter((connection) => browserNameMatches(connection.browser, browser));
  return {
    connectionCount: own.length,
    missingPermissions: own.some(({ permissions }) => permissions?.hasAllSitesAccess === false),
    disk: Object.entries(diskStatus).find(([name]) => browserNameMatches(name, browser))?.[1],
  };
}

/** Opens the extension's page in that browser's store; where the link could only be copied, says so. */
export async function openInstallPage({ name, install_link }: ExtensionCatalogueRow): Promise<void> {
  const answer = await desktopApi()?.extensions.openInstall(name, install_link);
  if (answer?.method !== 'clipboard') return;
  toast('Link copied to clipboard', {
    description: `Paste in ${name} to install the extension`,
    duration: COPIED_NOTICE_MS,
  });
}

/** False when Safari didn't show its settings: the person then needs the guide. */
export async function openSafariSettings(): Promise<boolean> {
  const answer = await desktopApi()
    ?.extensions.openSafariPreferences()
    .catch(() => undefined);
  return answer?.success === true && answer.method !== 'fallback';
}
