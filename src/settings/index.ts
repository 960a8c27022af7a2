/**
 * The settings: their file, defaults and migrations, their sync with the account's row at the backend, and the
 * switch from one account to another.
 */

export { COUNTERS } from './accountKeys.ts';
export { DesktopSettingsManager } from './desktopSettingsManager.ts';
export { SETTINGS_FILE } from './settingsFolder.ts';
export { malformedSetting } from './settingsFromOutside.ts';
export { registerSettingsHandlers } from './settingsHandlers.ts';
export { reconcileStamps } from './shownOnce.ts';
