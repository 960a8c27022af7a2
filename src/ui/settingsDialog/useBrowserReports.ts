import { useCallback, useEffect, useState } from 'react';
import { desktopApi } from '../desktopApi.ts';
import type { BrowserReports } from './extensionRows.ts';

const NOTHING: BrowserReports = {
  records: [],
  connected: [],
  detected: [],
  unclaimed: [],
  installed: [],
  diskStatus: {},
};

async function readReports(catalogue: 'getCached' | 'fetch'): Promise<BrowserReports> {
  const api = desktopApi()?.extensions;
  const [records = [], connected = [], detected = [], unclaimed = [], installed = [], diskStatus = {}] =
    await Promise.all([
      api?.[catalogue](),
      api?.getConnected(),
      api?.getDetectedBrowsers(),
      api?.getUnclaimedBrowsers(),
      api?.getInstalledBrowsers(),
      api?.getDiskStatus(),
    ]);
  return { records, connected, detected, unclaimed, installed, diskStatus };
}

/** Follows the browsers while the tab shows. A failed read leaves the known state. */
export function useBrowserReports() {
  const [reports, setReports] = useState(NOTHING);
  const [state, setState] = useState<'loading' | 'read' | 'failed'>('loading');

  const load = useCallback(async (catalogue: 'getCached' | 'fetch') => {
    setState('loading');
    try {
      setReports(await readReports(catalogue));
      setState('read');
    } catch (error) {
      console.error('[ExtensionsTab] Failed to load:', error);
      setState('failed');
    }
  }, []);

  useEffect(() => {
    void load('getCached');
    const api = desktopApi()?.extensions;
    const removers = [
      api?.onStatusChanged(({ connected = [], unclaimedBrowsers: unclaimed = [] }) =>
        setReports((known) => {
          const isSame =
            JSON.stringify([known.connected, known.unclaimed]) === JSON.stringify([connected, unclaimed]);
          return isSame ? known : { ...known, connected, unclaimed };
        }),
      ),
      api?.onBrowserDetected((name) =>
        setReports((known) =>
          known.detected.includes(name) ? known : { ...known, detected: [...known.detected, name] },
        ),
      ),
    ];
    return () => {
      for (const remove of removers) remove?.();
    };
  }, [load]);

  return { reports, state, refresh: () => load('fetch') };
}
