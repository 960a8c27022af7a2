import type { RefObject } from 'react';

/** Every page begins at its top, wherever the one before it was left. */
export function onRouteChange(_path: string, pageArea: RefObject<HTMLElement | null>): void {
  pageArea.current?.scrollTo(0, 0);
}

/** A file dropped beside its target would take the program's place in the window. Gives the way to undo it. */
export function onLayoutMount(): () => void {
  const ignore = (event: DragEvent) => event.preventDefault();
  window.addEventListener('dragover', ignore);
  window.addEventListener('drop', ignore);
  return () => {
    window.removeEventListener('dragover', ignore);
    window.removeEventListener('drop', ignore);
  };
}
