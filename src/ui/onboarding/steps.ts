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
