import type { AppWindow } from '../platform/platform.ts';
import type { Timers } from './timers.ts';

/** How long the window stays above all others. */
const FOREGROUND_TOPMOST_MS = 500;

/**
 * Brings the window in front of all others. Being on top needs no right to the foreground, so it becomes visible even where
 * the system refuses a background process the keyboard. False when there is no window.
 */
export function raiseWindow(window: AppWindow | null, timers: Timers): boolean {
  if (!window || window.isDestroyed()) return false;
  if (window.isMinimized()) window.restore();
  window.setAlwaysOnTop(true);
  window.show();
  window.moveTop();
  window.focus();
  timers.after(FOREGROUND_TOPMOST_MS, () => {
    if (!window.isDestroyed()) window.setAlwaysOnTop(false);
  });
  return true;
}
