import type { OnboardingData } from './onboardingData.ts';

const KEY = 'onboarding_progress';

/** How far a new person is, with what they have entered. macOS starts programs anew that were given a permission. */
export interface OnboardingProgress {
  step: number;
  data: OnboardingData;
  heldWorkContext: string;
}

export function readProgress(): OnboardingProgress | undefined {
  try {
    return JSON.parse(localStorage.getItem(KEY) ?? 'null') ?? undefined;
  } catch {
    return undefined;
  }
}

/** Without any, the next first steps begin at the start. */
export function keepProgress(progress?: OnboardingProgress): void {
  try {
    if (progress) localStorage.setItem(KEY, JSON.stringify(progress));
    else localStorage.removeItem(KEY);
  } catch {
    // It then lasts as long as the page.
  }
}
