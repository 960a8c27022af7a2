import { useRef, useState } from 'react';
import { desktopApi } from '../desktopApi.ts';
import { IS_MAC } from '../product/index.ts';
import { useRequest } from '../useRequest.ts';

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
  const [isChecking, setChecking] = useState(false);
  const known = useRef(false);
  const check = async () => {
    try {
      known.current = (await desktopApi()?.[CHECKS[pane]]()) === true;
    } catch {
      // It stays as it was.
    }
    setChecking(false);
    return known.current;
  };
  const options = { onFocus: true, remembers: true };
  const { answer: granted = null, refresh } = useRequest(IS_MAC ? pane : null, check, options);

  /** Opens the system's settings at this permission. Never fails. */
  const request = async () => {
    setChecking(true);
    await desktopApi()
      ?.openSystemPreferences(pane)
      .catch((error) => console.error(`${logTag} openSystemPreferences(${pane}) failed:`, error));
    setTimeout(refresh, RECHECK_MS);
  };
  return { granted, isChecking, request };
}
