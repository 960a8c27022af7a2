import { desktopApi } from './desktopApi.ts';

/** Opens a page in the default browser; when that fails nothing else depends on it. */
export const openPage = (url: string): void =>
  void desktopApi()
    ?.openExternal(url)
    .catch(() => undefined);
