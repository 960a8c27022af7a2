import { initAnalytics } from './analytics/index.ts';
import { readOpening } from './blocker/index.ts';
import { desktopApi } from './desktopApi.ts';
import { readFirstAnswers } from './firstAnswers.ts';
import { headOf, logPageError, ownMessageOf } from './pageErrors.ts';
import { visibleDayKeys } from './timeline/index.ts';
import './theme.css';

function reportRendererError(message: unknown, stack: unknown): void {
  logPageError('renderer_uncaught', { message: headOf(message, 'unknown'), stack_head: headOf(stack) });
}

void initAnalytics();
window.addEventListener('error', ({ message, error }) => {
  reportRendererError(message || ownMessageOf(error), error?.stack);
});
window.addEventListener('unhandledrejection', ({ reason }) => {
  reportRendererError(ownMessageOf(reason) ?? reason, reason?.stack);
});

const isBlocker = document.body.classList.contains('blocker-mode');
document.body.classList.add(`platform-${desktopApi()?.platform ?? 'darwin'}`);
console.log('[MAIN]', location.search, isBlocker ? 'blocker page' : 'application');

// Both windows load this page; neither waits for the code of the other.
const container = document.getElementById('root')!;
if (isBlocker) {
  // Without its buttons the blocker would cover the screen for good.
  const giveWay = (error: unknown) => {
    reportError(error);
    void desktopApi()?.closeBlockerWindow();
  };
  Promise.all([import('./blocker/drawBlocker.tsx'), readOpening()]).then(
    ([{ drawBlocker }, opening]) => drawBlocker(container, opening, giveWay),
    giveWay,
  );
} else {
  void Promise.all([import('./frame/index.ts'), readFirstAnswers(visibleDayKeys('day', new Date()))]).then(
    ([{ drawApp }, firstAnswers]) => drawApp(container, firstAnswers),
  );
}
