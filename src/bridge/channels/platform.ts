export type AgentStatus = 'enabled' | 'requires-approval' | 'not-found' | 'not-registered' | 'unsupported';

export interface PermissionStatus {
  platform: string;
  accessibility: boolean;
  screenRecording?: boolean;
  /** Milliseconds since the last check, null before the first. */
  cacheAge?: number | null;
  error?: string;
}

/** `result` is null when nothing newer is there, and when the feed could not be asked. */
type UpdateCheck = { success: true; result: { version: string } | null } | { success: false; error: string };

/** Requests about the computer: shell, notices, permissions, theme, updates, login agent. */
export interface PlatformChannels {
  'notification:show': (options?: { title?: string; body?: string; icon?: string }) => void;
  'notification:checkSupport': () => boolean;
  'notification:test': () => boolean;
  /** The file without which the program can't start its services, while it can't be read. */
  'app:getUnreadableFile': () => string | null;
  /** Where the program keeps what it records. */
  'app:getDataFolder': () => string;
  'device:getId': () => string | null;
  /** The backend that the session is from, for the one request that a page makes itself. */
  'backend:getUrl': () => string;
  'shell:openExternal': (url: string) => boolean;
  'shell:openApp': (appName: string) => boolean;
  'platform:get': () => 'darwin' | 'win32' | 'linux';
  'platform:openSystemPreferences': (pane?: string) => { success: boolean; error?: string };
  'log:forward': (tag: string, payload: unknown) => void;
  'platform:checkAccessibilityPermission': () => boolean;
  'platform:checkScreenRecordingPermission': () => boolean;
  'platform:getPermissionStatus': () => PermissionStatus;
  'permissions:checkNotifications': () => boolean;
  'permissions:confirmNotifications': () => boolean;
  'updater:checkForUpdates': () => UpdateCheck;
  'updater:getCurrentVersion': () => string;
  'agent:getStatus': () => AgentStatus;
  'agent:openLoginItems': () => boolean;
  'theme:getSystemPrefersDark': () => boolean;
}
