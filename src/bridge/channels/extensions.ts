/** Requests about the browser extensions and the onboarding demo. */
export interface ExtensionsChannels {
  'extensions:fetch': () => unknown;
  'extensions:getCached': () => unknown;
  'extensions:getConnected': () => unknown;
  'extensions:openInstall': (target: { browser: string; installLink: string }) => unknown;
  'extensions:openSafariPreferences': () => unknown;
  'extensions:getDetectedBrowsers': () => unknown;
  'extensions:getUnclaimedBrowsers': () => unknown;
  'extensions:getInstalledBrowsers': () => unknown;
  'extensions:getDiskStatus': () => unknown;
  'onboarding:getFirstInstallComplete': () => unknown;
  'onboarding:setFirstInstallComplete': (completed: boolean) => unknown;
  'onboarding:demo:arm': (opts: unknown) => unknown;
  'onboarding:demo:disarm': (opts?: unknown) => unknown;
  'onboarding:openDemoUrl': (url: string) => unknown;
  'onboarding:bringForward': () => unknown;
}
