import { useEffect, useSyncExternalStore } from 'react';

let openDialogs = 0;
const listeners = new Set<() => void>();

function count(change: 1 | -1): void {
  openDialogs += change;
  for (const listener of listeners) listener();
}

/** For what opens over the page without being a `Dialog`; that counts itself. */
export function useCountedAsDialog(isOpen: boolean): void {
  useEffect(() => {
    if (!isOpen) return;
    count(1);
    return () => count(-1);
  }, [isOpen]);
}

function subscribe(listener: () => void) {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

/** For what would stand half hidden behind a dialog. */
export const useIsDialogOpen = (): boolean => useSyncExternalStore(subscribe, () => openDialogs > 0);
