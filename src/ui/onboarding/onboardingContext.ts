import type { Settings } from '@workmosaic/shared';
import { createContext, useContext } from 'react';
import type { OnboardingData } from './onboardingData.ts';

export type DailyEmailSettings = Partial<Pick<Settings, 'daily_email_enabled' | 'daily_email_time'>>;

/** How the last step, or an account step that ends early, finishes the onboarding. */
export interface OnboardingCompletion {
  /** How the daily e-mail stands now; only the maker is told. */
  dailyEmailEnabled: boolean;
  /** What the person changed about it. The rest stays as it is stored. */
  dailyEmailChanges?: DailyEmailSettings;
  finalData?: Partial<OnboardingData>;
}

export interface OnboardingContext {
  data: OnboardingData;
  updateData: (changes: Partial<OnboardingData>) => void;
  /** The typed work context while no account has taken it. It is no part of `data`, which is stored as it is. */
  heldWorkContext: string;
  holdWorkContext: (text: string) => void;
  /** 0 to 7 */
  currentStep: number;
  setCurrentStep: (step: number) => void;
  isAnimating: boolean;
  setIsAnimating: (isAnimating: boolean) => void;
  /** Refused while a transition runs, unless `immediate`, which goes without one. */
  goToStep: (step: number, immediate?: boolean) => void;
  goNext: () => void;
  goBack: () => void;
  skipOnboarding: () => void;
  /** False when completion had already started. */
  completeOnboarding: (completion: OnboardingCompletion) => boolean;
}

export const OnboardingV2Context = createContext<OnboardingContext | null>(null);

export function useOnboardingV2(): OnboardingContext {
  const context = useContext(OnboardingV2Context);
  if (!context) throw new Error('useOnboardingV2 must be used within OnboardingV2Provider');
  return context;
}
