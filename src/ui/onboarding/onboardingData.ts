export type OnboardingIdentity = 'founder' | 'marketer_ops' | 'developer' | 'other' | 'student' | 'athlete';

/** A kind of distraction that the person chose: one that was offered, or one in their own words. */
export type CategorySelection =
  { kind: 'seed'; id: string; label: string } | { kind: 'custom'; label: string };

/** A new person's entries and choices, stored on this device after the last step. */
export interface OnboardingData {
  attribution: string;
  userName: string;
  userAvatar: string;
  /** Not empty once the person is signed in. */
  userEmail: string;
  identity: OnboardingIdentity;
  backgroundServiceEnabled: boolean;
  launchOnStartupEnabled: boolean;
  notificationsEnabled: boolean;
  extensionInstalled: boolean;
  /** No step asks for it: the stored mode stays. */
  blockingMode: 'friendly' | 'strict' | 'lockdown';
  blockCategorySelections: CategorySelection[];
  /** Hosts to block whole. */
  blockStaticWebsites: string[];
  blockStaticApps: string[];
  sessionLength: number;
}

export const ONBOARDING_DEFAULT_DATA: Readonly<OnboardingData> = {
  attribution: '',
  userName: '',
  userAvatar: '',
  userEmail: '',
  identity: 'other',
  backgroundServiceEnabled: true,
  launchOnStartupEnabled: true,
  notificationsEnabled: false,
  extensionInstalled: false,
  blockingMode: 'strict',
  blockCategorySelections: [],
  blockStaticWebsites: [],
  blockStaticApps: [],
  sessionLength: 25,
};

export const isSeedCategory = (
  selection: CategorySelection,
): selection is Extract<CategorySelection, { kind: 'seed' }> => selection.kind === 'seed';
