import { useEffect, useState } from 'react';
import { Button, cx } from '../kit/index.ts';
import { openPage } from '../openPage.ts';
import { PRIVACY_POLICY_URL } from '../product/index.ts';
import { DATA_USAGE_FIRST_DELAY_MS, DATA_USAGE_POINTS, DATA_USAGE_STEP_MS } from './illustrations.ts';
import { useOnboardingV2 } from './onboardingContext.ts';
import { OnboardingStepFooter, OnboardingStepLayout } from './StepLayout.tsx';
import { CheckMark, StepHeading } from './stepParts.tsx';
import { captureStepCompleted } from './steps.ts';

/** How many points are ticked. One more than there are points once the person may go on. */
function useTicks(): number {
  const [ticks, setTicks] = useState(0);
  useEffect(() => {
    if (ticks > DATA_USAGE_POINTS.length) return;
    const delayMs = ticks === 0 ? DATA_USAGE_FIRST_DELAY_MS : DATA_USAGE_STEP_MS;
    const timer = setTimeout(() => setTicks(ticks + 1), delayMs);
    return () => clearTimeout(timer);
  }, [ticks]);
  return ticks;
}

export function DataUsageStep() {
  const { goNext } = useOnboardingV2();
  const ticks = useTicks();
  const isOpen = ticks > DATA_USAGE_POINTS.length;
  const next = () => {
    captureStepCompleted('data_usage');
    goNext();
  };
  return (
    <OnboardingStepLayout
      footer={
        <div className="flex flex-col gap-3">
          <Button look="quiet" className="self-center" onClick={() => openPage(PRIVACY_POLICY_URL)}>
            Read our privacy policy
          </Button>
          <div
            inert={!isOpen}
            className={cx('transition-opacity duration-500', isOpen ? 'opacity-100' : 'opacity-0')}
          >
            <OnboardingStepFooter onNext={next} />
          </div>
        </div>
      }
    >
      <StepHeading eyebrow="Your data" title="Private by default">
        Workmosaic keeps a detailed record of your time.
        <br />
        Here is what that means for your data.
      </StepHeading>
      <ul className="mt-8 flex flex-col gap-5">
        {DATA_USAGE_POINTS.map(({ title, detail }, index) => (
          <li key={title} className="flex gap-3.5">
            <CheckMark isOn={ticks > index} />
            <span>
              <span className="block font-medium text-15">{title}</span>
              <span className="text-soft">{detail}</span>
            </span>
          </li>
        ))}
      </ul>
    </OnboardingStepLayout>
  );
}
