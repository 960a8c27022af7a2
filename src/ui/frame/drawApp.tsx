import { createRoot } from 'react-dom/client';
import type { FirstAnswers } from '../firstAnswers.ts';
import { App } from './App.tsx';

export function drawApp(container: Element, firstAnswers: FirstAnswers): void {
  createRoot(container).render(<App firstAnswers={firstAnswers} />);
}
