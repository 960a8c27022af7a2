import type { AppWindow, KeyPress, Platform, WindowOptions } from '../../platform/platform.ts';
import { getIconPath } from '../../utils/paths.ts';
import { keepLinksOutside } from './links.ts';
import { mainWindowSize } from './mainWindowSize.ts';
import { oncePageSettled } from './pageLoad.ts';
import { attachUiScale, computeAutoZoom, OVERLAY_COLORS, titleBarOverlay, type UiScale } from './uiScale.ts';

export interface MainWindowOptions {
  show: boolean;
  /** Leaves the page unloaded until the window is first shown. */
  deferContent: boolean;
  getIsQuitting: () => boolean;
  onHidden: () => void;
}

interface DeferredContent {
  isLoading: boolean;
  maximizeOnFirstShow: boolean;
}

const deferred = new WeakMap<AppWindow, DeferredContent>();

export function createMainWindow(platform: Platform, options: MainWindowOptions): AppWindow {
  const { os, packaged } = platform.app;
  const { maximize, ...size } = mainWindowSize(platform.displays.primary().workArea);
  const window = platform.windows.create({
    role: 'main',
    title: 'Workmosaic',
    ...size,
    show: options.show,
    skipTaskbar: os === 'darwin',
    icon: getIconPath('logo', os),
    backgroundColor: OVERLAY_COLORS.dark.color,
    titleBar: titleBarOf(os),
  });
  window.setZoomFactor(computeAutoZoom(size.width));
  const scale = attachUiScale(window, os === 'win32');

  keepLinksOutside(platform, window);
  window.on('key', (press) => handleKey(window, scale, press));
  window.on('close', (request) => {
    if (options.getIsQuitting()) return;
    request.prevent();
    window.hide();
    options.onHidden();
  });

  if (options.deferContent) {
    deferred.set(window, { isLoading: false, maximizeOnFirstShow: maximize });
    // For whoever shows the window without going through the usual way.
    window.on('show', () => void loadDeferredContent(window));
  } else {
    if (maximize && options.show) window.maximize();
    void loadIndexPage(window);
  }
  if (options.show && (!packaged || platform.app.env.DEBUG)) window.openDevTools();
  return window;
}

/**
 * Loads the page of a window that was created without one; true when that load starts now. `onSettled` then
 * hears whether the window is to be maximised for its first showing.
 */
export function loadDeferredContent(
  window: AppWindow,
  onSettled: (maximize: boolean) => void = () => undefined,
): boolean {
  const content = deferred.get(window);
  if (content === undefined || content.isLoading || window.isDestroyed()) return false;
  content.isLoading = true;
  oncePageSettled(window, () => {
    deferred.delete(window);
    onSettled(content.maximizeOnFirstShow);
  });
  void loadIndexPage(window);
  return true;
}

/** Whether the first page is on its way; whoever asked for it will show the window. */
export function awaitsFirstPage(window: AppWindow): boolean {
  return deferred.get(window)?.isLoading === true;
}

async function loadIndexPage(window: AppWindow): Promise<void> {
  try {
    await window.loadPage();
  } catch (error) {
    console.error('[DESKTOP] Failed to load the page:', error);
  }
}

function titleBarOf(os: string): WindowOptions['titleBar'] {
  if (os === 'darwin') return { buttonsAt: { x: 14, y: 14 } };
  if (os === 'win32') return { overlay: titleBarOverlay() };
  return 'system';
}

function handleKey(window: AppWindow, scale: UiScale, press: KeyPress): void {
  const action = actionOf(press, window, scale);
  if (action === undefined) return;
  press.prevent();
  action();
}

function actionOf({ key, control, meta, alt, shift }: KeyPress, window: AppWindow, scale: UiScale) {
  if ((meta && alt && key === 'i') || (control && shift && key === 'I')) return () => window.toggleDevTools();
  if (!control && !meta) return undefined;
  return new Map([
    ['=', () => scale.bump(1)],
    ['-', () => scale.bump(-1)],
    ['0', () => scale.reset()],
  ]).get(key);
}
