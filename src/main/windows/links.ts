import { isWebAddress } from '@workmosaic/shared';
import { isSamePage } from '../../platform/isSamePage.ts';
import type { AppWindow, Platform, ShellHost } from '../../platform/platform.ts';

/** Opens a web address in the default browser; false when it is none or the system refuses it. */
export async function openInBrowser(shell: ShellHost, url: unknown): Promise<boolean> {
  if (!isWebAddress(url)) return false;
  try {
    await shell.openExternal(url);
    return true;
  } catch (error) {
    console.error('[DESKTOP] Failed to open an address:', error);
    return false;
  }
}

/** Whatever page a window shows gets the whole bridge, so it shows only the program's own; web pages go to the browser. */
export function keepLinksOutside({ shell }: Pick<Platform, 'shell'>, window: AppWindow): void {
  window.on('newWindow', ({ url }) => void openInBrowser(shell, url));
  window.on('navigate', (request) => {
    if (isSamePage(request.url, window.url())) return;
    request.prevent();
    void openInBrowser(shell, request.url);
  });
}
