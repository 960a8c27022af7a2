import type { Settings } from '@workmosaic/shared';
import { useCallback, useEffect, useMemo, useRef } from 'react';
import { toast } from 'sonner';
import { desktopApi } from '../desktopApi.ts';
import type { SettingsCopy } from './useSettingsCopy.ts';

/** Two labels that say who changed something; they travel with a change and are no settings. */
export interface ChangeLabels {
  _priority?: boolean;
  _source?: string;
}

export type SettingsChange = Partial<Settings> & ChangeLabels;

/** During an account switch the background process drops a change, and answers the settings as they were. */
const lacks = (stored: Settings | null | undefined, values: Partial<Settings>) =>
  stored === null ||
  (stored !== undefined &&
    Object.entries(values).some(
      ([key, value]) => JSON.stringify(stored[key as keyof Settings]) !== JSON.stringify(value),
    ));

/** The change isn't taken back: a full disk must not switch on again what the person has just switched off. */
const showUnsaved = () =>
  void toast.error("Couldn't save your settings on this computer.", {
    id: 'settings-unsaved',
    description: 'Changes may be lost when Workmosaic quits. Check that the disk has room.',
  });

export function useSettings({ settings, isLoading, isUnread, take, reload: loadSettings }: SettingsCopy) {
  useEffect(() => desktopApi()?.onSettingsUnsaved(showUnsaved), []);
  const changes = useRef(0);
  /** Never fails: after a change that wasn't stored the copy goes back, and the answer is false. */
  const updateSettings = useCallback(
    async (change: SettingsChange): Promise<boolean> => {
      const { _priority, _source, ...values } = change;
      console.log('[useSettings] Updating', Object.keys(values), {
        _priority,
        _source: _source ?? 'unknown',
      });
      take(values);
      const thisChange = ++changes.current;
      try {
        const stored = await desktopApi()?.updateSettings(change as Record<string, unknown>);
        // The answer may hold a later change already.
        if (thisChange === changes.current && lacks(stored, values))
          throw new Error('The change was dropped');
        return true;
      } catch (error) {
        console.error('[useSettings] Failed to update settings:', error);
        await loadSettings();
        return false;
      }
    },
    [take, loadSettings],
  );

  return useMemo(
    () => ({ settings, isLoading, isUnread, updateSettings, loadSettings }),
    [settings, isLoading, isUnread, updateSettings, loadSettings],
  );
}
