import { LOGO_URL } from '../product/index.ts';
import { useOnboardingV2 } from './onboardingContext.ts';
import { SampleDay } from './SampleDay.tsx';
import { OnboardingStepFooter, OnboardingStepLayout } from './StepLayout.tsx';
import { StepHeading } from './stepParts.tsx';
import { captureStepCompleted } from './steps.ts';

export function WelcomeStep() {
  const { goNext, skipOnboarding } = useOnboardingV2();
  const begin = () => {
    captureStepCompleted('hook');
    goNext();
  };
  return (
    <OnboardingStepLayout
      layout="split"
      hideBack
      rightPanel={<SampleDay />}
      footer={
        <OnboardingStepFooter
          nextLabel="Begin setup (2 min)"
          onNext={begin}
          secondaryAction={{ label: 'Skip setup (not recommended)', onClick: skipOnboarding }}
        />
      }
    >
      <p className="mb-10 flex items-center gap-2.5 font-bold text-15">
        <img src={LOGO_URL} alt="" className="size-7" />
        Workmosaic
      </p>
      <StepHeading
        eyebrow="Welcome to Workmosaic"
        title={'Your\u00a0working\u00a0day, as\u00a0a\u00a0timeline'}
      >
        Workmosaic reads the apps and sites you use and turns your day into tasks with hours.
      </StepHeading>
    </OnboardingStepLayout>
  );
}
