import { type ComponentType, useEffect } from 'react';
import { DataUsageStep } from './DataUsageStep.tsx';
import { OnboardingV2Provider } from './OnboardingV2Provider.tsx';
import { useOnboardingV2 } from './onboardingContext.ts';
import type { OnboardingData } from './onboardingData.ts';
import { WelcomeStep } from './WelcomeStep.tsx';

/** By the index of the step. Whoever reaches a step that has no screen yet is through. */
const STEP_SCREENS: readonly ComponentType[] = [WelcomeStep, DataUsageStep];

function OnboardingStepSwitcher() {
  const { currentStep, skipOnboarding } = useOnboardingV2();
  const Screen = STEP_SCREENS.at(currentStep);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a person gets through once
  useEffect(() => {
    if (!Screen) skipOnboarding();
  }, [Screen]);
  return Screen ? <Screen /> : <p className="grid h-full place-items-center text-soft">Loading...</p>;
}

/** What a new person sees in place of the program, until they are through. */
export function OnboardingV2Root({ onComplete }: { onComplete: (result: OnboardingData) => unknown }) {
  return (
    <OnboardingV2Provider onComplete={onComplete}>
      <OnboardingStepSwitcher />
    </OnboardingV2Provider>
  );
}
