import type { Settings } from '@workmosaic/shared';
import { toast } from 'sonner';
import { useSettingsState } from '../state/index.ts';

export const showSaveFailure = () =>
  void toast.error("Couldn't save that. Try again.", { id: 'save-failed' });

/** Changes a setting at once; when it can't be stored, its control goes back and the person is told. */
export function useSaveSetting(source?: string) {
  const { updateSettings } = useSettingsState();
  return async (change: Partial<Settings>): Promise<void> => {
    const isStored = await updateSettings(source ? { ...change, _source: source } : change);
    if (!isStored) showSaveFailure();
  };
}

export const useSaveSystemSetting = () => useSaveSetting('desktop_system_tab');
