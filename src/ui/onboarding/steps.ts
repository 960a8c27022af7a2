import { captureEvent } from '../analytics/index.ts';

/** The steps by their index, as analytics events name them. */
export const ONBOARDING_STEP_NAMES = [
  'hook',
  'data_usage',
  'permissions',
  'extension',
  'work_context',
  'demo',
  'account',
  'daily_email',
] as const;

/** How the steps are shown on the way. */
export const ONBOARDING_STEP_GROUPS = [
  { label: 'Welcome', steps: [0, 1] },
  { label: 'Set Up', steps: [2, 3, 4, 5] },
  { label: 'Start', steps: [6, 7] },
] as const;

export const captureStepCompleted = (step_name: (typeof ONBOARDING_STEP_NAMES)[number], properties = {}) =>
  captureEvent('onboarding_step_completed', {
    step: ONBOARDING_STEP_NAMES.indexOf(step_name),
    step_name,
    ...properties,
  });
