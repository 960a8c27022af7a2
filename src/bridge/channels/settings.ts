/** Requests about settings, lists, onboarding and the notes shown once per version. */
export interface SettingsChannels {
  'settings:get': () => unknown;
  'settings:isTransitionPending': () => unknown;
  'settings:update': (settings: Record<string, unknown>) => unknown;
  'settings:setSchedule': (schedule: unknown) => unknown;
  'settings:toggleSchedule': () => unknown;
  'settings:getActiveStatus': () => unknown;
  'settings:addToNoScanList': (app: string) => unknown;
  'settings:removeFromNoScanList': (app: string) => unknown;
  'settings:getNoScanList': () => unknown;
  'settings:restoreNoScanDefaults': () => unknown;
  'settings:getSubjectiveBlockList': () => unknown;
  'settings:addToSubjectiveBlockList': (description: string) => unknown;
  'settings:removeFromSubjectiveBlockList': (description: string) => unknown;
  'settings:getStaticBlockList': () => unknown;
  'settings:addToStaticBlockList': (app: string) => unknown;
  'settings:removeFromStaticBlockList': (app: string) => unknown;
  'settings:getWebsiteAllowlist': () => unknown;
  'settings:addToWebsiteAllowlist': (app: string) => unknown;
  'settings:removeFromWebsiteAllowlist': (app: string) => unknown;
  'settings:isOnboardingCompleted': () => unknown;
  'settings:markOnboardingCompleted': (onboardingData?: unknown) => unknown;
  'settings:resetOnboarding': () => unknown;
  'settings:getOnboardingData': () => unknown;
  'settings:getInstalledApps': () => unknown;
  'settings:getExcludableApps': () => unknown;
  'whatsNew:shouldShow': () => unknown;
  'whatsNew:markSeen': () => unknown;
  'productTour:shouldShow': () => unknown;
  'productTour:markSeen': () => unknown;
}
