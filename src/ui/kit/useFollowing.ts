import { startTransition, useDeferredValue, useMemo } from 'react';

/** Whether the focus shows its ring. What a key opens is drawn at once, as the next key is meant for it. */
const isByKeyboard = () => document.activeElement?.matches(':focus-visible') ?? false;

/**
 * Whether what has been opened is drawn yet. After a press of the mouse it follows a moment later, so that something
 * small can answer at once: a pressed button, or the veil of a dialog.
 */
export function useFollowing(isOpen: boolean): boolean {
  const isDrawn = useDeferredValue(isOpen, false);
  const isAwaited = useMemo(() => isOpen && isByKeyboard(), [isOpen]);
  return isOpen && (isDrawn || isAwaited);
}

/** Does what draws much of the page anew, in the same way: after a press of the mouse it follows. */
export function follow(act: () => void): void {
  if (isByKeyboard()) act();
  else startTransition(act);
}
