import { DESKTOP_DEFAULTS, type Settings } from '@workmosaic/shared';
import { useCallback, useEffect, useMemo, useState } from 'react';
import { desktopApi } from '../desktopApi.ts';
import { useSettingsPush } from './settingsPush.ts';

/** Two labels that say who changed something; they travel with a change and are no settings. */
export interface ChangeLabels {
  _priority?: boolean;
  _source?: string;
}

export type SettingsChange = Partial<Settings> & ChangeLabels;

/** The stored settings with what older files leave out. */
export function withFills(stored: Partial<Settings>): Settings {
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

export function useSettings() {
  const [settings, setSettings] = useState<Settings>(DESKTOP_DEFAULTS);

  const loadSettings = useCallback(async () => {
    const api = desktopApi();
    if (!api) return console.warn('[useSettings] No bridge; keeping the defaults');
    try {
      const stored = await api.getSettings();
      if (!stored) throw new Error('No settings answered');
      setSettings(withFills(stored));
    } catch (error) {
      console.error('[useSettings] Failed to load settings:', error);
    }
  }, []);

  useEffect(() => void loadSettings(), [loadSettings]);

  useSettingsPush((changes) => {
    if (Object.keys(changes).length === 0) return false;
    setSettings((current) => ({ ...current, ...changes }));
    return true;
  }, loadSettings);

  const updateSettings = useCallback(
    async (change: SettingsChange) => {
      const { _priority, _source, ...values } = change;
      console.log('[useSettings] Updating', Object.keys(values), {
        _priority,
        _source: _source ?? 'unknown',
      });
      setSettings((current) => ({ ...current, ...values }));
      try {
        await desktopApi()?.updateSettings(change as Record<string, unknown>);
      } catch (error) {
        console.error('[useSettings] Failed to update settings:', error);
        await loadSettings();
      }
    },
    [loadSettings],
  );

  return useMemo(
    () => ({ settings, updateSettings, loadSettings }),
    [settings, updateSettings, loadSettings],
  );
}
