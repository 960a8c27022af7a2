import { desktopApi } from '../desktopApi.ts';
import { useRequest } from '../useRequest.ts';

/** The level and the cache time belong to this device and come with no push of the settings. */
export const useClassifierStatus = () =>
  useRequest('classifier', () => desktopApi()?.classifier.getStatus(), {
    onPush: (refresh) => desktopApi()?.onSettingsChanged(() => refresh()),
  });
