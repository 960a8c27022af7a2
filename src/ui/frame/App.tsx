import { lazy, Suspense, useEffect, useState } from 'react';
import { startSessionRecording } from '../analytics/index.ts';
import { keepFirstStretches } from '../calendar/index.ts';
import type { FirstAnswers } from '../firstAnswers.ts';
import { TooltipArea } from '../kit/index.ts';
import { OPEN_SETTINGS_EVENT } from '../navigation/index.ts';
import { PermissionGateProvider } from '../permissions/index.ts';
import { AppProvider } from '../state/index.ts';
import { AppContent } from './AppContent.tsx';
import { ErrorBoundary } from './ErrorScreen.tsx';
import { useMotionPause } from './useMotionPause.ts';

const OnboardingShell = lazy(() =>
  import('./OnboardingShell.tsx').then((module) => ({ default: module.OnboardingShell })),
);

const isOnboardingAsked = () => new URLSearchParams(location.search).get('onboarding') === '1';

/** The main window: a new person's first steps, then the program. */
export function App({ firstAnswers }: { firstAnswers: FirstAnswers }) {
  const isNew = firstAnswers.onboardingCompleted === false;
  const [phase, setPhase] = useState(() => {
    keepFirstStretches(firstAnswers);
    return isNew || isOnboardingAsked() ? 'onboarding' : 'application';
  });
  useMotionPause();
  useEffect(() => {
    if (isNew && !isOnboardingAsked()) startSessionRecording();
  }, [isNew]);

  // Effects of the frame below run before this one, so it listens for the event by now.
  useEffect(() => {
    const tab = firstAnswers.takeSettingsTab();
    if (tab) window.dispatchEvent(new CustomEvent(OPEN_SETTINGS_EVENT, { detail: { tab } }));
  }, [firstAnswers]);

  return (
    <ErrorBoundary key={phase}>
      <TooltipArea>
        {phase === 'onboarding' ? (
          <PermissionGateProvider>
            <Suspense fallback={null}>
              <OnboardingShell onCompleted={() => setPhase('application')} />
            </Suspense>
          </PermissionGateProvider>
        ) : (
          <AppProvider firstAnswers={firstAnswers}>
            <PermissionGateProvider>
              <AppContent />
            </PermissionGateProvider>
          </AppProvider>
        )}
      </TooltipArea>
    </ErrorBoundary>
  );
}
