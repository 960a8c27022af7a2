import { useState } from 'react';
import { captureEvent } from '../analytics/index.ts';
import { Row, RowCard, Select, Switch } from '../kit/index.ts';
import { DAILY_EMAIL_DEFAULT_TIME, DAILY_EMAIL_TIME_OPTIONS } from '../settings/index.ts';
import { DailyEmailPreview } from './DailyEmailPreview.tsx';
import { useOnboardingV2 } from './onboardingContext.ts';
import { OnboardingStepFooter, OnboardingStepLayout } from './StepLayout.tsx';
import { StepHeading } from './stepParts.tsx';

export function DailyEmailStep() {
  const { completeOnboarding } = useOnboardingV2();
  const [enabled, setEnabled] = useState(true);
  const [time, setTime] = useState(DAILY_EMAIL_DEFAULT_TIME);
  const finish = () => {
    if (!completeOnboarding({ dailyEmailEnabled: enabled, dailyEmailTime: time })) return;
    captureEvent('onboarding_step_completed', {
      step_name: 'daily_email',
      daily_email_enabled: enabled,
      daily_email_time: time,
    });
  };
  return (
    <OnboardingStepLayout
      layout="split"
      rightPanel={<DailyEmailPreview enabled={enabled} time={time} />}
      footer={
        <OnboardingStepFooter
          nextLabel="Finish setup"
          onNext={finish}
          note="You can change this anytime in Settings."
        />
      }
    >
      <StepHeading title="Daily recap email">
        Every morning, an email with what you got done the day before and how long you worked.
      </StepHeading>
      <RowCard>
        <Row
          label="Send me a daily email"
          control={<Switch label="Send me a daily email" checked={enabled} onChange={setEnabled} />}
        />
        <Row
          label={<span className={enabled ? undefined : 'text-faint'}>When should it arrive?</span>}
          control={
            <Select
              label="When should it arrive?"
              value={time}
              options={DAILY_EMAIL_TIME_OPTIONS}
              disabled={!enabled}
              onChange={setTime}
            />
          }
        />
      </RowCard>
    </OnboardingStepLayout>
  );
}
