import type { Settings } from '@workmosaic/shared';
import { useEffect, useRef } from 'react';
import { desktopApi } from '../desktopApi.ts';

const REREAD_DELAY_MS = 100;

/**
 * Follows the background's settings pushes. `apply` takes what concerns it and answers whether that was
 * anything; after a push that held nothing for it, `reread` runs once the burst of pushes is over.
 */
export function useSettingsPush(apply: (changes: Partial<Settings>) => boolean, reread: () => unknown): void {
  const latest = useRef({ apply, reread });
  latest.current = { apply, reread };

  useEffect(() => {
    let pending: ReturnType<typeof setTimeout> | undefined;
    const remove = desktopApi()?.onSettingsChanged((payload) => {
      const changes = typeof payload === 'object' && payload !== null ? (payload as Partial<Settings>) : {};
      if (latest.current.apply(changes)) return;
      clearTimeout(pending);
      pending = setTimeout(() => latest.current.reread(), REREAD_DELAY_MS);
    });
    return () => {
      clearTimeout(pending);
      remove?.();
    };
  }, []);
}

/** The bridge, or a refusal in the words that the screens show. */
export function requireBridge(refusal = 'Settings API not available') {
  const api = desktopApi();
  if (!api) throw new Error(refusal);
  return api;
}
