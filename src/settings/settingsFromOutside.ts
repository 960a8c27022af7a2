import { DESKTOP_DEFAULTS, isTimeZone, type Settings } from '@workmosaic/shared';
import { isNoScanRow } from './noScanList.ts';

/** The settings that hold such a value, or null. */
type KeysOf<Value> = {
  [Key in keyof Settings]-?: NonNullable<Settings[Key]> extends Value ? Key : never;
}[keyof Settings];
type Lists = KeysOf<readonly unknown[]>;

/** Their default, null, doesn't tell it. Whichever is missing here would be lost at the next start. */
const OBJECTS: Record<Exclude<KeysOf<object>, Lists>, true> = {
  schedule: true,
  current_break: true,
  onboarding_data: true,
  setup_nudge_state: true,
  spent_days: true,
};

const isText = (value: unknown) => typeof value === 'string';

/** What an item has to be in the lists that don't hold texts. */
const OTHER_ITEMS: Record<Exclude<Lists, KeysOf<readonly string[]>>, (item: unknown) => boolean> = {
  no_scan_list: isNoScanRow,
};

/**
 * The usable part of stored settings, which a person may have edited by hand: a value of the wrong kind is left out,
 * and of a list only the wrong items. A stored null is kept.
 */
export function readableSettings(stored: object): Partial<Settings> {
  const entries = Object.entries(stored).map(([key, value]) => {
    const isItem = itemTest(key);
    return [key, isItem && Array.isArray(value) ? value.filter(isItem) : value] as const;
  });
  const isNullOfOurs = (key: string, value: unknown) =>
    value === null && Object.hasOwn(DESKTOP_DEFAULTS, key);
  return Object.fromEntries(
    entries.filter(([key, value]) => isNullOfOurs(key, value) || isReadable(key, value)),
  );
}

/**
 * The first key of a change from outside the program whose value is of the wrong kind, or null. Keys that this
 * version does not know pass: a later version may have added them.
 */
export function malformedSetting(updates: Readonly<Record<string, unknown>>): string | null {
  return Object.keys(updates).find((key) => !isReadable(key, updates[key])) ?? null;
}

function isReadable(key: string, value: unknown): boolean {
  // Copied into the live object, this key would replace the object's prototype.
  if (key === '__proto__') return false;
  if (!Object.hasOwn(DESKTOP_DEFAULTS, key)) return true;
  if (key === 'timezone') return typeof value === 'string' && isTimeZone(value);
  const isItem = itemTest(key);
  if (isItem) return Array.isArray(value) && value.every(isItem);
  const standard = DESKTOP_DEFAULTS[key as keyof Settings];
  if (standard !== null) return typeof value === typeof standard;
  return (
    value === null || (typeof value === 'object') === (Object.hasOwn(OBJECTS, key) && !Array.isArray(value))
  );
}

/** What an item of this list has to be; null for a setting that is no list. */
function itemTest(key: string): ((item: unknown) => boolean) | null {
  if (Object.hasOwn(OTHER_ITEMS, key)) return OTHER_ITEMS[key as keyof typeof OTHER_ITEMS];
  const isList =
    Object.hasOwn(DESKTOP_DEFAULTS, key) && Array.isArray(DESKTOP_DEFAULTS[key as keyof Settings]);
  return isList ? isText : null;
}
