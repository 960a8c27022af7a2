/**
 * What the first steps share: their names, the record of what a new person enters, the state that every step reads
 * through `useOnboardingV2`, the samples of the illustrations, and the rules for the distractions that are chosen
 * in the blocking demo.
 */
export * from './demoCategories.ts';
export * from './demoEntries.ts';
export * from './demoParts.tsx';
export * from './illustrations.ts';
export * from './OnboardingV2Provider.tsx';
export { OnboardingV2Root } from './OnboardingV2Root.tsx';
export * from './onboardingContext.ts';
export * from './onboardingData.ts';
export * from './steps.ts';
export * from './workContext.ts';
