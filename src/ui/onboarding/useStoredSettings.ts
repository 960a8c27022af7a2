import { desktopApi } from '../desktopApi.ts';
import { useRequest } from '../useRequest.ts';

/** What the steps start from: whoever goes through them again, or on a second computer, has chosen before. */
export function useStoredSettings() {
  return useRequest('settings', async () => {
    const settings = await desktopApi()?.getSettings();
    if (!settings) throw new Error('No settings answered');
    return settings;
  });
}
