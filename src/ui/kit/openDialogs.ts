import { useEffect, useSyncExternalStore } from 'react';

let openDialogs = 0;
const listeners = new Set<() => void>();

function count(change: 1 | -1): void {
  openDialogs += change;
  for (const listener of listeners) listener();
}

/** Counts something else than a `Dialog` as an open dialog. A `Dialog` counts itself. */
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

/** Whether any dialog is open. Some things stay away meanwhile, which would stand half hidden behind it. */
export const useIsDialogOpen = (): boolean => useSyncExternalStore(subscribe, () => openDialogs > 0);
