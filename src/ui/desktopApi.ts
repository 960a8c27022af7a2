import type { DesktopApi } from '../bridge/desktopApi.ts';

/** The bridge to the background process; absent when a page is opened outside the program. */
export function desktopApi(): DesktopApi | undefined {
  return (globalThis as { desktopAPI?: DesktopApi }).desktopAPI;
}
