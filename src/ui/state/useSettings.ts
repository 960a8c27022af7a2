import type { Settings } from '@workmosaic/shared';
import { useCallback, useMemo } from 'react';
import { desktopApi } from '../desktopApi.ts';
import type { SettingsCopy } from './useSettingsCopy.ts';

/** Two labels that say who changed something; they travel with a change and are no settings. */
export interface ChangeLabels {
  _priority?: boolean;
  _source?: string;
}

export type SettingsChange = Partial<Settings> & ChangeLabels;

export function useSettings({ settings, take, reload: loadSettings }: SettingsCopy) {
  const updateSettings = useCallback(
    async (change: SettingsChange) => {
      const { _priority, _source, ...values } = change;
      console.log('[useSettings] Updating', Object.keys(values), {
        _priority,
        _source: _source ?? 'unknown',
      });
      take(values);
      try {
        await desktopApi()?.updateSettings(change as Record<string, unknown>);
      } catch (error) {
        console.error('[useSettings] Failed to update settings:', error);
        await loadSettings();
      }
    },
    [take, loadSettings],
  );

  return useMemo(
    () => ({ settings, updateSettings, loadSettings }),
    [settings, updateSettings, loadSettings],
  );
}
