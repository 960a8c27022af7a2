import type { ComponentType } from 'react';
import { AccountStep } from './AccountStep.tsx';
import { DailyEmailStep } from './DailyEmailStep.tsx';
import { DataUsageStep } from './DataUsageStep.tsx';
import { DemoStep } from './DemoStep.tsx';
import { S7Extension } from './ExtensionStep.tsx';
import { OnboardingV2Provider } from './OnboardingV2Provider.tsx';
import { useOnboardingV2 } from './onboardingContext.ts';
import type { OnboardingData } from './onboardingData.ts';
import { S6Permissions } from './PermissionsStep.tsx';
import { WelcomeStep } from './WelcomeStep.tsx';
import { WorkContextStep } from './WorkContextStep.tsx';

/** By the index of the step. */
const STEP_SCREENS: readonly ComponentType[] = [
  WelcomeStep,
  DataUsageStep,
  S6Permissions,
  S7Extension,
  WorkContextStep,
  DemoStep,
  AccountStep,
  DailyEmailStep,
];

function OnboardingStepSwitcher() {
  const Screen = STEP_SCREENS[useOnboardingV2().currentStep] ?? WelcomeStep;
  return <Screen />;
}

/** The first steps, in place of the program. */
export function OnboardingV2Root({ onComplete }: { onComplete: (result: OnboardingData) => unknown }) {
  return (
    <OnboardingV2Provider onComplete={onComplete}>
      <OnboardingStepSwitcher />
    </OnboardingV2Provider>
  );
}
