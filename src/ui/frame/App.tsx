import { lazy, Suspense, useEffect, useState } from 'react';
import { startSessionRecording } from '../analytics/index.ts';
import { desktopApi } from '../desktopApi.ts';
import { TooltipArea } from '../kit/index.ts';
import { PermissionGateProvider } from '../permissions/index.ts';
import { AppProvider } from '../state/index.ts';
import { AppContent } from './AppContent.tsx';
import { ErrorBoundary } from './ErrorScreen.tsx';
import { useMotionPause } from './useMotionPause.ts';

const OnboardingShell = lazy(() =>
  import('./OnboardingShell.tsx').then((module) => ({ default: module.OnboardingShell })),
);

type Phase = 'checking' | 'onboarding' | 'application';

async function firstPhase(): Promise<Phase> {
  if (new URLSearchParams(location.search).get('onboarding') === '1') return 'onboarding';
  try {
    const completed = await desktopApi()?.isOnboardingCompleted();
    if (completed !== false) return 'application';
    startSessionRecording();
    return 'onboarding';
  } catch (error) {
    console.error('[App] Failed to check the onboarding:', error);
    return 'application';
  }
}

/** The main window: a new person's first steps, then the program. */
export function App() {
  const [phase, setPhase] = useState<Phase>('checking');
  useMotionPause();
  useEffect(() => void firstPhase().then(setPhase), []);

  if (phase === 'checking') {
    return <p className="grid h-full place-items-center text-soft">Loading...</p>;
  }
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
          <AppProvider>
            <PermissionGateProvider>
              <AppContent />
            </PermissionGateProvider>
          </AppProvider>
        )}
      </TooltipArea>
    </ErrorBoundary>
  );
}
