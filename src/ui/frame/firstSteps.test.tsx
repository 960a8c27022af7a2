import { act, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { TooltipArea } from '../kit/index.ts';
import { OnboardingV2Provider, STEP_CHANGE_MS, startStepOf } from '../onboarding/OnboardingV2Provider.tsx';
import { useOnboardingV2 } from '../onboarding/onboardingContext.ts';
import { pass, withStandIn } from '../testing/testPage.tsx';
import { mergedList, OnboardingShell } from './OnboardingShell.tsx';

it.each([
  ['', 0],
  ['?step=7', 7],
  ['?step=8', 0],
  ['?step=-1', 0],
  ['?step=2.5', 0],
  ['?step=abc', 0],
])('%j begins at step %i', (search, step) => expect(startStepOf(search)).toBe(step));

it('adds what is new, as the person wrote it', () => {
  expect(mergedList(['reddit'], ['Reddit', 'YouTube', 'youtube'])).toEqual(['reddit', 'YouTube']);
  expect(mergedList('damaged', ['Reddit'])).toEqual(['Reddit']);
});

function AStep() {
  const { currentStep, goNext, completeOnboarding } = useOnboardingV2();
  const complete = () =>
    completeOnboarding({
      dailyEmailEnabled: false,
      dailyEmailTime: '07:00',
      finalData: { attribution: 'Friend' },
    });
  return (
    <>
      <button type="button" onClick={goNext}>
        Step {currentStep}
      </button>
      <button type="button" onClick={complete}>
        Finish
      </button>
    </>
  );
}

it('moves one step at a time, and completes once', async () => {
  vi.useFakeTimers();
  const { sent } = withStandIn({ 'settings:update': () => Promise.reject(new Error('not signed in')) });
  const onComplete = vi.fn();
  render(
    <OnboardingV2Provider onComplete={onComplete}>
      <AStep />
    </OnboardingV2Provider>,
  );
  const press = (name: string) => fireEvent.click(screen.getByRole('button', { name }));
  press('Step 0');
  press('Step 0');
  await pass(2 * STEP_CHANGE_MS);
  press('Step 1');
  await pass(STEP_CHANGE_MS);
  press('Finish');
  press('Finish');
  await pass(1000);
  expect(sent('settings:update')).toEqual([[{ daily_email_enabled: false, daily_email_time: '07:00' }]]);
  expect(onComplete.mock.calls).toMatchObject([[{ attribution: 'Friend', blockingMode: 'strict' }]]);
});

it('lets people into the program even if nothing can be stored', async () => {
  const fail = () => Promise.reject(new Error('disk full'));
  const { sent } = withStandIn({ 'settings:update': fail, 'settings:markOnboardingCompleted': fail });
  const onCompleted = vi.fn();
  render(
    <TooltipArea>
      <OnboardingShell onCompleted={onCompleted} />
    </TooltipArea>,
  );
  await act(async () => fireEvent.click(screen.getByRole('button', { name: /^Skip setup/ })));
  await waitFor(() => expect(onCompleted).toHaveBeenCalledOnce());
  expect(sent('settings:update')).toMatchObject([[{ blocker_mode: 'strict', enabled: true }]]);
});
