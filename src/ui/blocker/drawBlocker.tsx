import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { BlockerApp } from './BlockerApp.tsx';
import type { Opening } from './opening.ts';

export function drawBlocker(container: Element, opening: Opening, onUncaughtError: (error: unknown) => void) {
  // At once: left to its own schedule, it would miss the frame that is about to be drawn.
  flushSync(() => createRoot(container, { onUncaughtError }).render(<BlockerApp {...opening} />));
}
