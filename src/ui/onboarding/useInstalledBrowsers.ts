import { useCallback, useEffect, useState } from 'react';
import type {
  ExtensionCatalogueRow,
  ExtensionConnection,
  ExtensionDiskStatus,
} from '../../bridge/channels/extensions.ts';
import { browserNameMatches, extensionIn } from '../browsers/index.ts';
import { desktopApi } from '../desktopApi.ts';

const CONNECTED_POLL_MS = 2000;
const DISK_POLL_MS = 5000;

export interface InstalledBrowser extends ReturnType<typeof extensionIn> {
  name: string;
  /** Absent where the extension isn't published for this browser. */
  extension?: ExtensionCatalogueRow;
}

function poll<Answer>(everyMs: number, ask: () => Promise<Answer>, take: (answer: Answer) => void) {
  const timer = setInterval(
    () =>
      ask().then(
        (answer) => answer && take(answer),
        () => undefined,
      ),
    everyMs,
  );
  return () => clearInterval(timer);
}

/** The browsers on this computer, each with its extension as it stands from moment to moment. */
export function useInstalledBrowsers() {
  const [found, setFound] = useState({ names: [] as string[], catalogue: [] as ExtensionCatalogueRow[] });
  const [connected, setConnected] = useState<ExtensionConnection[]>([]);
  const [diskStatus, setDiskStatus] = useState<ExtensionDiskStatus>({});
  const [isLoading, setLoading] = useState(true);

  const load = useCallback(async () => {
    const api = desktopApi()?.extensions;
    setLoading(true);
    try {
      const [names = [], catalogue = [], live = [], disk = {}] = await Promise.all([
        api?.getInstalledBrowsers(),
        api?.fetch(),
        api?.getConnected(),
        api?.getDiskStatus(),
      ]);
      setFound({ names, catalogue });
      setConnected(live);
      setDiskStatus(disk);
    } catch (error) {
      console.error('[S7Extension] Failed to load data:', error);
    }
    setLoading(false);
  }, []);

  useEffect(() => {
    void load();
    const api = desktopApi()?.extensions;
    if (!api) return;
    const stops = [
      api.onStatusChanged((status) => status?.connected && setConnected(status.connected)),
      poll(CONNECTED_POLL_MS, api.getConnected, setConnected),
      poll(DISK_POLL_MS, api.getDiskStatus, setDiskStatus),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, [load]);

  const browsers = found.names.map(
    (name): InstalledBrowser => ({
      name,
      extension: found.catalogue.find((row) => browserNameMatches(row.name, name)),
      ...extensionIn(name, connected, diskStatus),
    }),
  );
  return { browsers, isLoading, load };
}
