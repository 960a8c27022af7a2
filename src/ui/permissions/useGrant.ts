import { useCallback, useEffect, useState } from 'react';
import { desktopApi } from '../desktopApi.ts';
import { IS_MAC } from '../product/index.ts';

const RECHECK_MS = 1500;

const CHECKS = {
  accessibility: 'checkAccessibilityPermission',
  screenRecording: 'checkScreenRecordingPermission',
} as const;

/**
 * One of the privacy permissions of macOS. The person gives it in the system's settings, so it is checked again
 * whenever they come back. `granted` is null before the first answer, and on other systems.
 */
export function useGrant(pane: keyof typeof CHECKS, logTag: string) {
  const [granted, setGranted] = useState<boolean | null>(null);
  const [isChecking, setChecking] = useState(false);

  const check = useCallback(async () => {
    try {
      setGranted((await desktopApi()?.[CHECKS[pane]]()) === true);
    } catch {
      setGranted((known) => known === true);
    }
    setChecking(false);
  }, [pane]);

  useEffect(() => {
    if (!IS_MAC) return;
    void check();
    window.addEventListener('focus', check);
    return () => window.removeEventListener('focus', check);
  }, [check]);

  /** Opens the system's settings at this permission. Never fails. */
  const request = async () => {
    setChecking(true);
    await desktopApi()
      ?.openSystemPreferences(pane)
      .catch((error) => console.error(`${logTag} openSystemPreferences(${pane}) failed:`, error));
    setTimeout(check, RECHECK_MS);
  };
  return { granted, isChecking, request };
}
