import { desktopApi } from '../desktopApi.ts';
import { useRequest } from '../useRequest.ts';

/** The steps' first values: on a second computer, or the second time, the person has chosen before. */
export function useStoredSettings() {
  return useRequest('settings', async () => {
    const settings = await desktopApi()?.getSettings();
    if (!settings) throw new Error('No settings answered');
    return settings;
  });
}
