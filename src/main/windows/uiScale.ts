import type { AppWindow, TitleBarOverlay } from '../../platform/platform.ts';

export const DESIGN_WIDTH = 1440;
export const SNAP_TO_ONE_BELOW = 1.06;
export const MIN_AUTO_ZOOM = 0.8;
export const MAX_AUTO_ZOOM = 3;
export const MANUAL_STEP_FACTOR = Math.sqrt(1.2);
export const MANUAL_STEP_RANGE = 8;
export const RESIZE_THROTTLE_MS = 100;
/** Height of the pages' drag strips, which the native buttons sit on. */
export const TITLE_BAR_HEIGHT = 40;
export const OVERLAY_COLORS = {
  dark: { color: '#1A1A1A', symbolColor: '#FFFFFF' },
  light: { color: '#FFFFFF', symbolColor: '#333333' },
} as const;

export interface UiScale {
  apply(): void;
  /** Manual zoom, in steps up or down. */
  bump(delta: number): void;
  reset(): void;
  setTheme(isDark: boolean): void;
}

const scales = new WeakMap<AppWindow, UiScale>();

/** The page zoom that fills a window as wide as this; widths close to the design's are left unzoomed. */
export function computeAutoZoom(width: number): number {
  const raw = width / DESIGN_WIDTH;
  if (raw >= 1 && raw < SNAP_TO_ONE_BELOW) return 1;
  return Math.min(MAX_AUTO_ZOOM, Math.max(MIN_AUTO_ZOOM, raw));
}

export function titleBarOverlay(isDark = true, zoom = 1): TitleBarOverlay {
  const colors = isDark ? OVERLAY_COLORS.dark : OVERLAY_COLORS.light;
  return { ...colors, height: Math.round(TITLE_BAR_HEIGHT * zoom) };
}

/** Keeps a window's page zoom, and its native buttons where it has them, in step with its width and theme. */
export function attachUiScale(window: AppWindow, overlay = false): UiScale {
  let manualSteps = 0;
  let isDark = true;
  let isApplyScheduled = false;

  const apply = () => {
    if (window.isDestroyed()) return;
    const zoom = computeAutoZoom(window.contentSize().width) * MANUAL_STEP_FACTOR ** manualSteps;
    window.setZoomFactor(zoom);
    if (overlay) window.setTitleBarOverlay(titleBarOverlay(isDark, zoom));
  };
  const scale: UiScale = {
    apply,
    bump(delta) {
      manualSteps = Math.min(MANUAL_STEP_RANGE, Math.max(-MANUAL_STEP_RANGE, manualSteps + delta));
      apply();
    },
    reset() {
      manualSteps = 0;
      apply();
    },
    setTheme(dark) {
      isDark = Boolean(dark);
      apply();
    },
  };

  window.on('resize', () => {
    if (isApplyScheduled) return;
    isApplyScheduled = true;
    setTimeout(() => {
      isApplyScheduled = false;
      apply();
    }, RESIZE_THROTTLE_MS);
  });
  // A navigation may bring back a remembered zoom.
  window.on('pageFinished', apply);
  scales.set(window, scale);
  return scale;
}

/** A page tells which theme it shows; windows without a scale (the blocker) have nothing to recolour. */
export function applyEffectiveTheme(window: AppWindow, isDark: boolean): void {
  scales.get(window)?.setTheme(isDark);
}
