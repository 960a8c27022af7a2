/**
 * The eight first steps of a new person, loaded on demand: their frame and the state that every step reads through
 * `useOnboardingV2`, the steps' screens, and the record of what was entered, which the caller stores at the end.
 */
export { OnboardingV2Root } from './OnboardingV2Root.tsx';
export type { OnboardingData } from './onboardingData.ts';
