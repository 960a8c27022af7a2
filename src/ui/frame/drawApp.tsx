import { createRoot } from 'react-dom/client';
import type { FirstAnswers } from '../firstAnswers.ts';
import { dropStrayPresses, keepFocus, tellCutTexts } from '../kit/index.ts';
import { App } from './App.tsx';
import { UnreadableFile } from './UnreadableFile.tsx';

export function drawApp(container: Element, firstAnswers: FirstAnswers): void {
  const { unreadableFile } = firstAnswers;
  keepFocus();
  dropStrayPresses();
  tellCutTexts();
  createRoot(container).render(
    unreadableFile ? <UnreadableFile path={unreadableFile} /> : <App firstAnswers={firstAnswers} />,
  );
}
