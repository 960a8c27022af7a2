/** Requests about the computer: shell, notices, permissions, theme, updates, login agent. */
export interface PlatformChannels {
  'notification:show': (options: { title?: string; body?: string; icon?: string }) => unknown;
  'notification:checkSupport': () => unknown;
  'notification:test': () => unknown;
  'device:getId': () => unknown;
  'shell:openExternal': (url: string) => unknown;
  'shell:openApp': (appName: string) => unknown;
  'platform:get': () => unknown;
  'platform:openSystemPreferences': (pane?: string) => unknown;
  'log:forward': (tag: string, payload: unknown) => unknown;
  'platform:checkAccessibilityPermission': () => unknown;
  'platform:checkScreenRecordingPermission': () => unknown;
  'platform:getPermissionStatus': () => unknown;
  'permissions:checkNotifications': () => unknown;
  'permissions:confirmNotifications': () => unknown;
  'updater:checkForUpdates': () => unknown;
  'updater:getCurrentVersion': () => unknown;
  'agent:getStatus': () => unknown;
  'agent:openLoginItems': () => unknown;
  'theme:getSystemPrefersDark': () => unknown;
}
