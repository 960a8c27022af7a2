import { type ReactNode, useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { captureEvent, setPersonProperties } from '../analytics/index.ts';
import { desktopApi } from '../desktopApi.ts';
import {
  type OnboardingCompletion,
  type OnboardingContext,
  OnboardingV2Context,
} from './onboardingContext.ts';
import { ONBOARDING_DEFAULT_DATA, type OnboardingData } from './onboardingData.ts';
import { keepProgress, readProgress } from './progress.ts';
import { ONBOARDING_STEP_NAMES } from './steps.ts';
import { keepWorkContext, logWorkContextFailure, offerWorkContext } from './workContext.ts';

export const STEP_CHANGE_MS = 250;
const COMPLETION_DELAY_MS = 300;
const LAST_STEP = ONBOARDING_STEP_NAMES.length - 1;

/** The step that the page's address asks for, else the one that was reached before, else the first. */
export function startStepOf(search: string, reached = 0): number {
  const asked = new URLSearchParams(search).get('step');
  const step = asked ? Number(asked) : reached;
  return Number.isInteger(step) && step >= 0 && step <= LAST_STEP ? step : 0;
}

const stepProps = (step: number) => ({ step, step_name: ONBOARDING_STEP_NAMES[step] });

function useStepViewed(step: number): void {
  const previous = useRef(step);
  useEffect(() => {
    const way = Math.sign(step - previous.current);
    previous.current = step;
    const direction = way === 0 ? 'initial' : way > 0 ? 'forward' : 'backward';
    captureEvent('onboarding_step_viewed', { ...stepProps(step), direction });
  }, [step]);
}

interface OnboardingV2ProviderProps {
  onComplete: (result: OnboardingData) => unknown;
  children: ReactNode;
}

/** Holds what a new person enters, and leads from step to step. */
export function OnboardingV2Provider({ onComplete, children }: OnboardingV2ProviderProps) {
  const [before] = useState(readProgress);
  const [data, setData] = useState<OnboardingData>(() => ({
    ...structuredClone(ONBOARDING_DEFAULT_DATA),
    ...before?.data,
  }));
  const [heldWorkContext, holdWorkContext] = useState(before?.heldWorkContext ?? '');
  const [currentStep, setCurrentStep] = useState(() => startStepOf(location.search, before?.step));
  const [isAnimating, setIsAnimating] = useState(false);
  const hasCompleted = useRef(false);
  const change = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(change.current), []);
  useStepViewed(currentStep);
  useEffect(() => {
    if (!hasCompleted.current) keepProgress({ step: currentStep, data, heldWorkContext });
  }, [currentStep, data, heldWorkContext]);

  const updateData = useCallback(
    (changes: Partial<OnboardingData>) => setData((current) => ({ ...current, ...changes })),
    [],
  );

  const goToStep = useCallback(
    (step: number, immediate = false) => {
      if (immediate) return setCurrentStep(step);
      if (isAnimating) return;
      setIsAnimating(true);
      change.current = setTimeout(() => {
        setCurrentStep(step);
        setIsAnimating(false);
      }, STEP_CHANGE_MS);
    },
    [isAnimating],
  );

  const skipOnboarding = useCallback(() => {
    captureEvent('onboarding_skipped', stepProps(currentStep));
    hasCompleted.current = true;
    keepProgress();
    void onComplete(data);
  }, [currentStep, data, onComplete]);

  const completeOnboarding = useCallback(
    (completion: OnboardingCompletion) => {
      if (hasCompleted.current) return false;
      hasCompleted.current = true;
      keepProgress();
      const finalData = { ...data, ...completion.finalData };
      setData(finalData);
      // Whoever goes on without an account finds it again once they have one.
      const text = heldWorkContext.trim();
      if (text) {
        void offerWorkContext(text)
          .catch(logWorkContextFailure)
          .then((isSettled) => isSettled || keepWorkContext(text));
      }
      void finish(completion, finalData, currentStep).then(() => onComplete(finalData));
      return true;
    },
    [data, heldWorkContext, currentStep, onComplete],
  );

  const context = useMemo<OnboardingContext>(
    () => ({
      data,
      updateData,
      heldWorkContext,
      holdWorkContext,
      currentStep,
      setCurrentStep,
      isAnimating,
      setIsAnimating,
      goToStep,
      goNext: () => currentStep < LAST_STEP && goToStep(currentStep + 1),
      goBack: () => currentStep > 0 && goToStep(currentStep - 1),
      skipOnboarding,
      completeOnboarding,
    }),
    [
      data,
      updateData,
      heldWorkContext,
      currentStep,
      isAnimating,
      goToStep,
      skipOnboarding,
      completeOnboarding,
    ],
  );
  return <OnboardingV2Context value={context}>{children}</OnboardingV2Context>;
}

/** Stores the choice about the daily e-mail, and tells the maker how the first steps went. */
async function finish(completion: OnboardingCompletion, data: OnboardingData, step: number): Promise<void> {
  const { dailyEmailEnabled, dailyEmailChanges = {} } = completion;
  try {
    if (Object.keys(dailyEmailChanges).length > 0) await desktopApi()?.updateSettings(dailyEmailChanges);
  } catch (error) {
    console.warn('[OnboardingV2] Settings write skipped:', error);
  }
  const { identity, attribution, blockingMode, extensionInstalled, userEmail } = data;
  captureEvent('onboarding_completed', {
    step_name: ONBOARDING_STEP_NAMES[step],
    identity,
    attribution,
    blocking_mode: blockingMode,
    extension_installed: extensionInstalled,
    daily_email_enabled: dailyEmailEnabled,
    authenticated: userEmail !== '',
  });
  setPersonProperties({
    onboarding_identity: identity,
    onboarding_attribution: attribution,
    onboarding_blocking_mode: blockingMode,
    daily_email_enabled: dailyEmailEnabled,
  });
  await new Promise((resolve) => setTimeout(resolve, COMPLETION_DELAY_MS));
}
