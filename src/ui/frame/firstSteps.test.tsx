import { act, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { DESKTOP_DEFAULTS } from '@workmosaic/shared';
import { describe, expect, it, vi } from 'vitest';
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
      dailyEmailChanges: { daily_email_enabled: false },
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

it('moves one step at a time, goes on there after a restart, and completes once', async () => {
  vi.useFakeTimers();
  const { sent } = withStandIn({ 'settings:update': () => Promise.reject(new Error('not signed in')) });
  const onComplete = vi.fn();
  const draw = () =>
    render(
      <OnboardingV2Provider onComplete={onComplete}>
        <AStep />
      </OnboardingV2Provider>,
    );
  const { unmount } = draw();
  const press = (name: string) => fireEvent.click(screen.getByRole('button', { name }));
  press('Step 0');
  press('Step 0');
  await pass(2 * STEP_CHANGE_MS);
  unmount();
  draw();
  press('Step 1');
  await pass(STEP_CHANGE_MS);
  press('Finish');
  press('Finish');
  await pass(1000);
  expect(sent('settings:update')).toEqual([[{ daily_email_enabled: false }]]);
  expect(onComplete.mock.calls).toMatchObject([[{ attribution: 'Friend', blockingMode: 'strict' }]]);
});

async function shell(answers: Parameters<typeof withStandIn>[0], step = 0) {
  history.replaceState(null, '', `?step=${step}`);
  const standIn = withStandIn(answers);
  const onCompleted = vi.fn();
  render(
    <TooltipArea>
      <OnboardingShell onCompleted={onCompleted} />
    </TooltipArea>,
  );
  const press = (name: string | RegExp) =>
    act(async () => fireEvent.click(screen.getByRole('button', { name })));
  return { ...standIn, press, onCompleted };
}

it('lets people into the program even if nothing can be stored', async () => {
  const fail = () => Promise.reject(new Error('disk full'));
  const { press, onCompleted } = await shell({
    'settings:get': fail,
    'settings:markOnboardingCompleted': fail,
  });
  await press(/^Skip setup/);
  await waitFor(() => expect(onCompleted).toHaveBeenCalledOnce());
});

describe('somebody who has used the account before', () => {
  const used = {
    ...DESKTOP_DEFAULTS,
    lockdown_enabled: true,
    enabled: false,
    blocker_mode: 'friendly',
    daily_email_enabled: false,
    daily_email_time: '07:30',
    subjective_block_list: ['Tech news'],
    notifications_permission_confirmed: true,
  };

  it('keeps every setting when they skip the first steps', async () => {
    const { sent, press, onCompleted } = await shell({ 'settings:get': used });
    await press(/^Skip setup/);
    await waitFor(() => expect(onCompleted).toHaveBeenCalledOnce());
    expect(sent('settings:update')).toEqual([]);
  });

  it('finds notifications on', async () => {
    await shell({ 'settings:get': used }, 2);
    await screen.findByRole('button', { name: /^Send you notifications/, pressed: true });
  });

  it('finds what they chose, and changes only what they touch', async () => {
    const { sent, press, onCompleted } = await shell({ 'settings:get': used }, 7);
    const recap = await screen.findByRole('switch', { name: 'Send me a daily email', checked: false });
    expect(screen.getByLabelText('When should it arrive?')).toHaveProperty('value', '07:30');
    fireEvent.click(recap);
    await press('Finish setup');
    await waitFor(() => expect(onCompleted).toHaveBeenCalledOnce());
    expect(sent('settings:update')).toEqual([[{ daily_email_enabled: true }]]);
  });
});
