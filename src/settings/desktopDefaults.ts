import { type CommonSettings, DESKTOP_DEFAULTS, type Settings, SYNCABLE_FIELDS } from '@workmosaic/shared';
import { copyOfDefaultRows } from './noScanList.ts';

/** The settings of a fresh install, sharing nothing with any table. */
export function freshDefaults(): Settings {
  return { ...structuredClone(DESKTOP_DEFAULTS), no_scan_list: copyOfDefaultRows() };
}

/** Keys that belong to the person but stay on the device; an account switch resets them too. */
export const LOCAL_PER_USER_FIELDS: readonly (keyof Settings)[] = [
  'onboarding_data',
  'spent_days',
  'current_break',
];

type WithoutDefault = {
  [Key in keyof Settings]-?: undefined extends Settings[Key] ? Key : never;
}[keyof Settings];

/** `DESKTOP_DEFAULTS` doesn't hold them. Whichever is missing here would be sent to the backend. */
const DEVICE_FIELDS_WITHOUT_DEFAULT: Record<Exclude<WithoutDefault, keyof CommonSettings>, true> = {
  ai_classification_level: true,
  last_seen_version: true,
  account_switch_pending: true,
  streak_voided_by: true,
  __settings_migrated_v1: true,
};

/** Keys that stay on this device: they are neither sent to the account's row nor taken from there. */
export const NON_SYNCABLE_UPDATE_FIELDS: ReadonlySet<string> = new Set<string>([
  ...Object.keys(DESKTOP_DEFAULTS).filter((key) => !SYNCABLE_FIELDS.some((synced) => synced === key)),
  ...Object.keys(DEVICE_FIELDS_WITHOUT_DEFAULT),
  ...LOCAL_PER_USER_FIELDS,
]);
