import type { Settings } from '@workmosaic/shared';
import { DESKTOP_DEFAULTS } from './desktopDefaults.ts';
import { isNoScanRow } from './noScanList.ts';

const OBJECTS: ReadonlySet<string> = new Set<keyof Settings>([
  'schedule',
  'current_break',
  'onboarding_data',
  'setup_nudge_state',
]);

/**
 * The first key of a change from outside the program whose value nobody here could read, or null. Keys that this
 * version does not know pass: they may be a later one's.
 */
export function malformedSetting(updates: Readonly<Record<string, unknown>>): string | null {
  return Object.keys(updates).find((key) => !isReadable(key, updates[key])) ?? null;
}

function isReadable(key: string, value: unknown): boolean {
  // Copied into the live object, it would change what every absent key reads as.
  if (key === '__proto__') return false;
  if (!Object.hasOwn(DESKTOP_DEFAULTS, key)) return true;
  if (key === 'timezone') return typeof value === 'string' && isTimezone(value);
  if (key === 'no_scan_list') return Array.isArray(value) && value.every(isNoScanRow);
  const standard = DESKTOP_DEFAULTS[key as keyof Settings];
  if (Array.isArray(standard)) {
    return Array.isArray(value) && value.every((item) => typeof item === 'string');
  }
  if (standard !== null) return typeof value === typeof standard;
  return value === null || (typeof value === 'object') === (OBJECTS.has(key) && !Array.isArray(value));
}

function isTimezone(name: string): boolean {
  try {
    return Boolean(new Intl.DateTimeFormat('en', { timeZone: name }));
  } catch {
    return false;
  }
}
