/** One row of the catalogue: a browser for which the extension is published. */
export interface ExtensionCatalogueRow {
  id: string | number;
  name: string;
  /** The extension's page in that browser's store. */
  install_link: string;
  supports_profiles: boolean;
}

export interface ExtensionPermissions {
  hasAllSitesAccess?: boolean;
  [permission: string]: unknown;
}

/** A browser extension that shook hands and is still there. */
export interface ExtensionConnection {
  /** Begins with "http_" for an extension that polls. */
  socketId: string;
  browser: string;
  /** Epoch milliseconds. */
  connectedAt: number;
  permissions: ExtensionPermissions | null;
}

export interface ExtensionsStatus {
  connected: ExtensionConnection[];
  /** Browsers with a profile that lacks the extension. */
  unclaimedBrowsers: string[];
}

/** What the browsers' profile folders say. `enabled` is null while that is unknown or nothing is installed. */
export type ExtensionDiskStatus = Record<string, { installed: boolean; enabled: boolean | null }>;

export interface InstallLinkResult {
  success: boolean;
  /** "clipboard" when the link could only be copied. */
  method?: 'browser' | 'default' | 'clipboard';
  message?: string;
  error?: string;
}

export interface SafariPreferencesResult {
  success: boolean;
  method?: 'safari-preferences' | 'fallback';
  error?: string;
}

/** Requests about the browser extensions and the onboarding demo. */
export interface ExtensionsChannels {
  'extensions:fetch': () => ExtensionCatalogueRow[];
  'extensions:getCached': () => ExtensionCatalogueRow[];
  'extensions:getConnected': () => ExtensionConnection[];
  'extensions:openInstall': (target: { browser: string; installLink: string }) => InstallLinkResult;
  'extensions:openSafariPreferences': () => SafariPreferencesResult;
  'extensions:getDetectedBrowsers': () => string[];
  'extensions:getUnclaimedBrowsers': () => string[];
  'extensions:getInstalledBrowsers': () => string[];
  'extensions:getDiskStatus': () => ExtensionDiskStatus;
  'onboarding:getFirstInstallComplete': () => boolean;
  'onboarding:setFirstInstallComplete': (completed: boolean) => { success: boolean; error?: string };
  'onboarding:demo:arm': (opts?: { patterns?: string[]; beat?: number }) => { ok: boolean; reason?: string };
  'onboarding:demo:disarm': (opts?: { closeTab?: boolean }) => { ok: boolean };
  'onboarding:openDemoUrl': (url: string) => {
    success: boolean;
    method: 'browser' | 'default';
    /** How the extension of that browser will report the block. */
    transport: 'ws' | 'http';
  };
  'onboarding:bringForward': () => { success: boolean };
}
