import { ONE_MINUTE_MS } from '@workmosaic/shared';

const LOOK_AGAIN_MS = 5 * ONE_MINUTE_MS;

/** What the answer changes must not go from under the hands. */
const isTyping = () => document.hasFocus() && document.activeElement?.matches('input, textarea');

/**
 * For what changes elsewhere and tells nobody, on other people's computers above all: reads it again whenever the window
 * gets the focus, and every few minutes while it is seen, maybe beside another window or on a second screen.
 */
export function onNewLook(read: () => void): () => void {
  const timer = setInterval(() => document.hidden || isTyping() || read(), LOOK_AGAIN_MS);
  window.addEventListener('focus', read);
  return () => {
    clearInterval(timer);
    window.removeEventListener('focus', read);
  };
}
