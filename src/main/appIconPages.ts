import type { PageAsset } from '../platform/platform.ts';
import type { MainState } from './mainState.ts';

export const APP_ICON_SCHEME = 'wm-appicon';

/** Answers `wm-appicon://icon/NAME` with the application's icon; without one the page draws a letter tile. */
export async function serveAppIcon({ services }: MainState, url: string): Promise<PageAsset | null> {
  try {
    const appName = decodeURIComponent(new URL(url).pathname.replace(/^\/+/, ''));
    const png = await services.appIcons?.getIconDataForApp(appName);
    return png ? { body: png, type: 'image/png', maxAgeSec: 3600 } : null;
  } catch {
    return null;
  }
}
