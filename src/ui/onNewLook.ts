import { ONE_MINUTE_MS } from '@workmosaic/shared';

const LOOK_AGAIN_MS = 5 * ONE_MINUTE_MS;

/**
 * For what changes elsewhere and tells nobody, on other people's computers above all: reads it again whenever the window
 * gets the focus, and every few minutes while it is seen without it, beside another window or on a second screen.
 */
export function onNewLook(read: () => void): () => void {
  const timer = setInterval(() => document.hidden || read(), LOOK_AGAIN_MS);
  window.addEventListener('focus', read);
  return () => {
    clearInterval(timer);
    window.removeEventListener('focus', read);
  };
}
