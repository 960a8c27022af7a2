import type { AppWindow } from '../platform/platform.ts';
import type { Timers } from '../utils/timers.ts';

const ON_TOP_MS = 500;

/** Brings the window in front of all others. False when there is no window. */
export function raiseWindow(window: AppWindow | null, timers: Timers): boolean {
  if (!window || window.isDestroyed()) return false;
  if (window.isMinimized()) window.restore();
  window.setAlwaysOnTop(true);
  window.show();
  window.moveTop();
  window.focus();
  timers.after(ON_TOP_MS, () => {
    if (!window.isDestroyed()) window.setAlwaysOnTop(false);
  });
  return true;
}
