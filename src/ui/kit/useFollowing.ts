import { useDeferredValue } from 'react';

/**
 * Whether what has been opened is drawn yet. It follows a moment later, so that something small can answer the press at
 * once: a pressed button, or the veil of a dialog.
 */
export const useFollowing = (isOpen: boolean): boolean => useDeferredValue(isOpen, false) && isOpen;
