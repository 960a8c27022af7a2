import { DESKTOP_DEFAULTS, isRecord, type Settings } from '@workmosaic/shared';
import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { desktopApi } from '../desktopApi.ts';
import type { EarlyAnswer } from '../firstAnswers.ts';

const REREAD_DELAY_MS = 100;

export type SettingsCopy = ReturnType<typeof useSettingsCopy>;

/** The stored settings with what older files leave out. */
function withFills(stored: Partial<Settings>): Settings {
  return {
    ...(stored as Settings),
    today_blocked_count: stored.today_blocked_count || 0,
    weekly_blocked_count: stored.weekly_blocked_count || 0,
    lifetime_blocked_count: stored.lifetime_blocked_count || 0,
    streak: stored.streak || 0,
    schedule: stored.schedule ?? null,
    no_scan_list: [...(stored.no_scan_list ?? [])],
    theme: stored.theme || 'dark',
    blocker_image_mode: stored.blocker_image_mode || 'basic',
    blocker_mode: stored.blocker_mode || 'strict',
    enabled: stored.enabled ?? true,
  };
}

/**
 * Whether a push holds all that has changed. An empty one only says that something has, and a change of the account's
 * allowed applications also changes this device's `no_scan_list`.
 */
const tellsEverything = (changes: Partial<Settings>) =>
  Object.keys(changes).length > 0 && (!changes.user_allowed_apps || 'no_scan_list' in changes);

/** The pages' one copy of the settings, which follows the background's pushes. The slices are views of it. */
export function useSettingsCopy(early?: EarlyAnswer<Partial<Settings>>, userId?: string) {
  const [first] = useState(() => early?.peek());
  const [settings, setSettings] = useState<Settings>(() => (first ? withFills(first) : DESKTOP_DEFAULTS));
  const [isLoading, setLoading] = useState(!first);
  const [wasRead, setWasRead] = useState(Boolean(first));
  /** The account of the copied settings; while nobody is signed in, the last one. */
  const ownerId = useRef(userId);
  ownerId.current = userId ?? ownerId.current;
  /** For each read under way, what changed since it was asked: its answer may be older than that. */
  const changesDuringReads = useRef(new Set<Partial<Settings>>());

  /** Changes the copy only. */
  const take = useCallback((changes: Partial<Settings>) => {
    for (const newer of changesDuringReads.current) Object.assign(newer, changes);
    setSettings((current) => ({ ...current, ...changes }));
  }, []);

  /** Never fails. */
  const reload = useCallback(async () => {
    const newer: Partial<Settings> = {};
    changesDuringReads.current.add(newer);
    try {
      const api = desktopApi();
      if (!api) return console.warn('[useSettings] No bridge; keeping the defaults');
      const stored = await api.getSettings();
      if (!stored) throw new Error('No settings answered');
      setSettings(withFills({ ...stored, ...newer }));
      setWasRead(true);
    } catch (error) {
      console.error('[useSettings] Failed to load settings:', error);
    } finally {
      changesDuringReads.current.delete(newer);
      setLoading(false);
    }
  }, []);

  useEffect(() => {
    if (!early?.take()) void reload();
    let pending: ReturnType<typeof setTimeout> | undefined;
    const api = desktopApi();
    const removers = [
      api?.onSettingsChanged((payload) => {
        const changes: Partial<Settings> = isRecord(payload) ? payload : {};
        take(changes);
        if (tellsEverything(changes)) return;
        clearTimeout(pending);
        pending = setTimeout(reload, REREAD_DELAY_MS);
      }),
      // Another person's settings are pushed once the backend has sent them. Those of the one before are gone now.
      api?.auth.onAuthStateChange((session) => {
        if (!session) return;
        if (ownerId.current && session.user && session.user.id !== ownerId.current) {
          setLoading(true);
          setWasRead(false);
        }
        void reload();
      }),
    ];
    return () => {
      clearTimeout(pending);
      for (const remove of removers) remove?.();
    };
  }, [reload, take, early]);

  /** Every read so far has failed: the copy holds only the defaults. */
  const isUnread = !isLoading && !wasRead;
  return useMemo(
    () => ({ settings, isLoading, isUnread, take, reload }),
    [settings, isLoading, isUnread, take, reload],
  );
}

/** The bridge, or a refusal in the words that the screens show. */
export function requireBridge(refusal = 'Settings API not available') {
  const api = desktopApi();
  if (!api) throw new Error(refusal);
  return api;
}
