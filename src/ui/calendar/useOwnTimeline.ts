import { useMemo } from 'react';
import { desktopApi } from '../desktopApi.ts';
import { useApp } from '../state/AppProvider.tsx';
import type { RangeFetcher } from './useStretchRuns.ts';

/** The zone that the person set, else the computer's. */
export function useTimezone(): string {
  const { settings } = useApp().settings;
  return settings.timezone || Intl.DateTimeFormat().resolvedOptions().timeZone;
}

/** Reads the signed-in person's stretches. Another account gets a reader of its own, and with it a cache. */
export function useStretchFetcher(userId: string | undefined): RangeFetcher {
  // biome-ignore lint/correctness/useExhaustiveDependencies: the reader's identity is what belongs to the account
  return useMemo<RangeFetcher>(
    () => async (range) =>
      (await desktopApi()?.tasks.runsForRange(range)) as Awaited<ReturnType<RangeFetcher>>,
    [userId],
  );
}
