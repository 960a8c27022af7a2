import { useState } from 'react';
import { captureEvent } from '../analytics/index.ts';
import { FailedRead, Row, RowCard, Select, Switch } from '../kit/index.ts';
import { dailyEmailTime, dailyEmailTimeOptions } from '../settings/index.ts';
import { DailyEmailPreview } from './DailyEmailPreview.tsx';
import { type DailyEmailSettings, useOnboardingV2 } from './onboardingContext.ts';
import { OnboardingStepFooter, OnboardingStepLayout } from './StepLayout.tsx';
import { StepHeading } from './stepParts.tsx';
import { useStoredSettings } from './useStoredSettings.ts';

export function DailyEmailStep() {
  const { completeOnboarding } = useOnboardingV2();
  const { answer: stored, failed, refresh } = useStoredSettings();
  const [changes, setChanges] = useState<DailyEmailSettings>({});
  const shown = { ...stored, ...changes };
  const enabled = shown.daily_email_enabled ?? true;
  const time = dailyEmailTime(shown.daily_email_time);
  const change = (change: DailyEmailSettings) => setChanges({ ...changes, ...change });
  const finish = () => {
    if (!completeOnboarding({ dailyEmailEnabled: enabled, dailyEmailChanges: changes })) return;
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
        {failed ? (
          <Row label="Send me a daily email" control={<FailedRead onRetry={refresh} />} />
        ) : (
          <>
            <Row
              label="Send me a daily email"
              control={
                <Switch
                  label="Send me a daily email"
                  checked={enabled}
                  disabled={!stored}
                  onChange={(on) => change({ daily_email_enabled: on })}
                />
              }
            />
            <Row
              label={<span className={enabled ? undefined : 'text-faint'}>When should it arrive?</span>}
              control={
                <Select
                  label="When should it arrive?"
                  value={time}
                  options={dailyEmailTimeOptions(time)}
                  disabled={!stored || !enabled}
                  onChange={(next) => change({ daily_email_time: next })}
                />
              }
            />
          </>
        )}
      </RowCard>
    </OnboardingStepLayout>
  );
}
