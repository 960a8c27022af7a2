import type { AppWindow } from '../../platform/platform.ts';

/** Calls back once, on the first of "loaded" and "failed": a blank visible window is better than none. */
export function oncePageSettled(window: AppWindow, listener: () => void): void {
  const stops = [window.on('pageFinished', settle), window.on('pageFailed', settle)];
  function settle(): void {
    for (const stop of stops) stop();
    listener();
  }
}

/** Pushes at once to a page that is there, otherwise when it has loaded. */
export function onceLoaded(window: AppWindow, push: () => void): void {
  if (window.isLoading() || window.url() === '') window.once('pageFinished', push);
  else push();
}
