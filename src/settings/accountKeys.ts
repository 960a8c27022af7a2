import { COMMON_DEFAULTS, type Settings, SYNCABLE_FIELDS } from '@workmosaic/shared';
import { LOCAL_PER_USER_FIELDS, NON_SYNCABLE_UPDATE_FIELDS } from './desktopDefaults.ts';
import { copyOfDefaultRows } from './noScanList.ts';

type SettingsKey = keyof Settings;

/** Columns that describe the row itself. */
const ROW_KEYS = ['user_id', 'id', 'created_at', 'updated_at'];

/** The devices' own counters, for the day that `last_active_day` names. */
export const COUNTERS: readonly string[] = [
  'today_blocked_count',
  'weekly_blocked_count',
  'lifetime_blocked_count',
  'streak',
  'last_streak_date',
  'last_weekly_reset',
  'last_active_day',
] satisfies SettingsKey[];

/** Lists of the account, to which several devices add. */
export const isAccountList = (key: string): boolean =>
  Array.isArray((COMMON_DEFAULTS as Record<string, unknown>)[key]);

/** A stored list may be null. */
export const listIn = (settings: Partial<Settings>, key: string): string[] =>
  (settings[key as SettingsKey] as string[] | null | undefined) ?? [];

export const without = (
  settings: Partial<Settings>,
  isLeftOut: (key: string) => boolean,
): Partial<Settings> => Object.fromEntries(Object.entries(settings).filter(([key]) => !isLeftOut(key)));

/** The part of a change that is sent to the account's row on the backend. */
export function backendPayload(changes: Partial<Settings>): Partial<Settings> {
  return without(changes, (key) => ROW_KEYS.includes(key) || NON_SYNCABLE_UPDATE_FIELDS.has(key));
}

export function withoutLists(changes: Partial<Settings>): Partial<Settings> {
  return without(changes, isAccountList);
}

export function withoutCounters(changes: Partial<Settings>): Partial<Settings> {
  return without(changes, (key) => COUNTERS.includes(key));
}

/**
 * The part of the account's row that goes into the settings. `blocks_left` is let in because the device derives it
 * anew at once.
 */
export function accountKeysOf(row: Partial<Settings>): Partial<Settings> {
  return without(
    row,
    (key) => ROW_KEYS.includes(key) || (NON_SYNCABLE_UPDATE_FIELDS.has(key) && key !== 'blocks_left'),
  );
}

/**
 * Gives every key that belongs to a person its default, in place. Rows of the no-scan list that a person added
 * belong to the account, the built-in ones to the device.
 */
export function resetAccountKeys(
  settings: Settings,
  defaults: Settings,
  normalize: (reset: Partial<Settings>) => Partial<Settings>,
): void {
  const keys = [...SYNCABLE_FIELDS, ...LOCAL_PER_USER_FIELDS].filter((key) => key in defaults);
  const reset = Object.fromEntries(keys.map((key) => [key, structuredClone(defaults[key])]));
  Object.assign(settings, normalize({ ...reset, no_scan_list: copyOfDefaultRows() }));
  // The defaults lack this key, yet it is synced: each account says for itself whether notices were confirmed. It is
  // set to false and not removed, because windows merge changed settings into those they have.
  settings.notifications_permission_confirmed = false;
}
