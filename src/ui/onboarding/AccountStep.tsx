import { RadioGroup } from 'radix-ui';
import { useEffect, useRef, useState } from 'react';
import type { AccountUser } from '../../bridge/channels/auth.ts';
import { captureEvent, identifyAnalyticsUser } from '../analytics/index.ts';
import { desktopApi } from '../desktopApi.ts';
import { Button, Note, TextButton } from '../kit/index.ts';
import { openPage } from '../openPage.ts';
import { PRIVACY_POLICY_URL, TERMS_URL } from '../product/index.ts';
import { ATTRIBUTION_OPTIONS } from './illustrations.ts';
import { useOnboardingV2 } from './onboardingContext.ts';
import { SetupSummary } from './SetupSummary.tsx';
import { SignInArea } from './SignInArea.tsx';
import { OnboardingStepLayout } from './StepLayout.tsx';
import { StepHeading, WarningConfirmDialog } from './stepParts.tsx';
import { captureStepCompleted } from './steps.ts';
import { useSignIn } from './useSignIn.ts';
import { logWorkContextFailure, offerWorkContext } from './workContext.ts';

/** Takes note of who has signed in, and gives them the work context that has waited for an account. */
function useAccountArrival() {
  const { updateData, heldWorkContext, holdWorkContext } = useOnboardingV2();
  const [user, setUser] = useState<AccountUser>();
  const arrive = async (arrived: AccountUser) => {
    updateData({
      userName: arrived.user_metadata?.full_name ?? '',
      userAvatar: arrived.user_metadata?.avatar_url ?? '',
      userEmail: arrived.email ?? '',
    });
    const text = heldWorkContext.trim();
    if (text && (await offerWorkContext(text).catch(logWorkContextFailure))) holdWorkContext('');
  };

  const onEntry = useRef(arrive);
  useEffect(() => {
    desktopApi()
      ?.auth.getSession()
      .then((session) => {
        if (!session?.user) return;
        setUser(session.user);
        return onEntry.current(session.user);
      })
      .catch(() => undefined);
  }, []);
  return { userOnEntry: user, arrive };
}

function Attribution({ value, onChange }: { value: string; onChange: (answer: string) => void }) {
  const question = 'How did you find us?';
  return (
    <div>
      <p className="mb-2 font-medium text-12 text-soft">{question}</p>
      <RadioGroup.Root
        aria-label={question}
        value={value}
        onValueChange={onChange}
        className="flex flex-wrap gap-1.5"
      >
        {ATTRIBUTION_OPTIONS.map((answer) => (
          <RadioGroup.Item
            key={answer}
            value={answer}
            className="choice aria-checked:chosen h-7 rounded-full px-2.5 text-12"
          >
            {answer}
          </RadioGroup.Item>
        ))}
      </RadioGroup.Root>
    </div>
  );
}

export function AccountStep() {
  const { data, updateData, isAnimating, goNext, completeOnboarding } = useOnboardingV2();
  const [attribution, setAttribution] = useState(data.attribution);
  const [isWarning, setWarning] = useState(false);
  const { userOnEntry, arrive } = useAccountArrival();

  const moveOn = (action: string) => {
    updateData({ attribution });
    captureStepCompleted('account', { action, authenticated: true, attribution });
    goNext();
  };
  const signIn = useSignIn(async (session, action) => {
    identifyAnalyticsUser(session).catch(() => undefined);
    if (session.user) await arrive(session.user);
    moveOn(action);
  });
  const skip = () => {
    if (userOnEntry) return moveOn('skipped');
    captureEvent('onboarding_account_skip_warning_shown');
    setWarning(true);
  };
  const endWithoutAccount = () => {
    setWarning(false);
    captureStepCompleted('account', { action: 'skipped', authenticated: false, attribution });
    completeOnboarding({ dailyEmailEnabled: false, finalData: { attribution } });
  };

  return (
    <OnboardingStepLayout
      layout="split"
      rightPanel={!userOnEntry && <SetupSummary />}
      footer={
        <Button look="quiet" disabled={isAnimating || signIn.isSubmitting} onClick={skip}>
          Skip for now
        </Button>
      }
    >
      <StepHeading
        title={
          <>
            Your setup <br />
            is ready
          </>
        }
      >
        {userOnEntry?.email
          ? `You are signed in as ${userOnEntry.email}. Skip this step, unless you want another account.`
          : 'Create an account to save it.'}
      </StepHeading>
      <div className="flex flex-col gap-4">
        <Attribution value={attribution} onChange={setAttribution} />
        <SignInArea signIn={signIn} />
        <p className="text-12 text-faint">
          By signing up you agree to our{' '}
          <TextButton onClick={() => openPage(TERMS_URL)}>Terms of Service</TextButton> and{' '}
          <TextButton onClick={() => openPage(PRIVACY_POLICY_URL)}>Privacy Policy</TextButton>
        </p>
        {signIn.error && (
          <div key={signIn.error} ref={showNearest}>
            <Note tone="bad">{signIn.error}</Note>
          </div>
        )}
      </div>
      {isWarning && (
        <WarningConfirmDialog
          title="Workmosaic won't work without an account"
          body="You can sign in later, but nothing is saved until you do."
          cancelLabel="Go back"
          confirmLabel="Skip anyway"
          onCancel={() => setWarning(false)}
          onConfirm={endWithoutAccount}
        />
      )}
    </OnboardingStepLayout>
  );
}

/** Scrolls to the error, which stands out of sight in a low window. */
const showNearest = (element: HTMLElement | null) => void element?.scrollIntoView({ block: 'nearest' });
