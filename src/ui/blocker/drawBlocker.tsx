import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { tellCutTexts } from '../kit/index.ts';
import { BlockerApp } from './BlockerApp.tsx';
import type { Opening } from './opening.ts';

export function drawBlocker(container: Element, opening: Opening, onUncaughtError: (error: unknown) => void) {
  tellCutTexts();
  // Drawn before this returns: by its own schedule, React would miss the browser's next frame.
  flushSync(() => createRoot(container, { onUncaughtError }).render(<BlockerApp {...opening} />));
}
