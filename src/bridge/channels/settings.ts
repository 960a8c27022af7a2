import type { NoScanRow, Schedule, Settings } from '@workmosaic/shared';

/** An application that a list editor can offer; the suggested ones come first. */
export interface AppCandidate {
  name: string;
  isSuggested: boolean;
}

/** Requests about settings, lists, onboarding and the notes shown once per version. */
export interface SettingsChannels {
  /** Null while the background services are absent. */
  'settings:get': () => Settings | null;
  /** True while an account switch holds back every write. */
  'settings:isTransitionPending': () => boolean;
  'settings:update': (settings: Record<string, unknown>) => Settings | null;
  'settings:setSchedule': (schedule: Schedule | null) => Schedule | null;
  'settings:toggleSchedule': () => boolean;
  /** Whether blocking is in force now. */
  'settings:getActiveStatus': () => boolean;
  'settings:addToNoScanList': (app: string) => boolean;
  'settings:removeFromNoScanList': (app: string) => boolean;
  'settings:getNoScanList': () => NoScanRow[];
  'settings:restoreNoScanDefaults': () => boolean;
  'settings:getSubjectiveBlockList': () => string[];
  'settings:addToSubjectiveBlockList': (description: string) => boolean;
  'settings:removeFromSubjectiveBlockList': (description: string) => boolean;
  'settings:getStaticBlockList': () => string[];
  /** Whether that list names the application, by any of its names. */
  'settings:isAppBlocked': (app: string) => boolean;
  /** An empty list while the background services are absent. */
  'settings:addToStaticBlockList': (app: string) => boolean | never[];
  'settings:removeFromStaticBlockList': (app: string) => boolean | never[];
  'settings:getWebsiteAllowlist': () => string[];
  /** The list after the change. */
  'settings:addToWebsiteAllowlist': (website: string) => string[];
  'settings:removeFromWebsiteAllowlist': (website: string) => string[];
  'settings:isOnboardingCompleted': () => boolean;
  'settings:markOnboardingCompleted': (onboardingData?: Record<string, unknown> | null) => void;
  /** Restarts the program: the page gets no answer. */
  'settings:resetOnboarding': () => void;
  'settings:getOnboardingData': () => Record<string, unknown> | null;
  'settings:getInstalledApps': () => AppCandidate[];
  'settings:getExcludableApps': () => AppCandidate[];
  'whatsNew:shouldShow': () => { show: boolean; version: string };
  'whatsNew:markSeen': () => { success: true };
  'productTour:shouldShow': () => boolean;
  'productTour:markSeen': () => { success: true };
}
