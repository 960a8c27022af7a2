import type { BrowserPage } from './browser.ts';

export type Size = { width: number; height: number };
export type RealState = 'minimized' | 'fullscreen' | 'maximized' | 'normal';

/** Brings a window that a person sees into its state and size. */
export async function arrangeRealWindow(
  page: BrowserPage,
  state: RealState,
  { width, height }: Size,
): Promise<void> {
  const { windowId, bounds } = await page.send<{ windowId: number; bounds: { windowState: string } }>(
    'Browser.getWindowForTarget',
  );
  const set = (wanted: object) => page.send('Browser.setWindowBounds', { windowId, bounds: wanted });
  // The browser changes between two special states only by way of the normal one.
  if (bounds.windowState !== 'normal' && bounds.windowState !== state) await set({ windowState: 'normal' });
  if (state === 'normal') await set({ width, height });
  else if (bounds.windowState !== state) await set({ windowState: state });
}

/** Zooms as a browser does: the page finds more or fewer pixels in the same window. */
export async function zoomRealWindow(page: BrowserPage, zoom: number): Promise<void> {
  if (zoom === 1) await page.send('Emulation.clearDeviceMetricsOverride');
  else await setMetrics(page, { width: 0, height: 0, scale: zoom });
}

/**
 * A window that nobody sees has just the size that it is said to have. Its zoom is told as a finer screen: a scaled
 * page would lose its edges in the pictures that are taken of it.
 */
export async function sizeUnseenWindow(
  page: BrowserPage,
  { width, height }: Size,
  zoom: number,
  screen: Size,
): Promise<void> {
  await setMetrics(page, {
    width: Math.round(width / zoom),
    height: Math.round(height / zoom),
    deviceScaleFactor: zoom,
    screenWidth: screen.width,
    screenHeight: screen.height,
  });
}

function setMetrics(page: BrowserPage, metrics: object): Promise<unknown> {
  return page.send('Emulation.setDeviceMetricsOverride', { deviceScaleFactor: 0, mobile: false, ...metrics });
}

/** Behind a page that has not painted yet. A browser's window cannot be transparent; dark comes closest. */
export function backgroundOf(color = ''): { r: number; g: number; b: number } {
  const [r, g, b] = (/^#([\da-f]{2})([\da-f]{2})([\da-f]{2})$/i.exec(color) ?? ['', '1a', '1a', '1a'])
    .slice(1)
    .map((part) => Number.parseInt(part, 16));
  return { r, g, b };
}
