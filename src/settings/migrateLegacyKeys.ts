import { LEGACY_KEY_MAP } from '@workmosaic/shared';

type StoredObject = Record<string, unknown>;

/** Gives the old keys of a settings file their present names, in place; true when any moved. */
export function migrateLegacyKeys(stored: StoredObject): boolean {
  if (stored.__settings_migrated_v1) return false;
  let moved = false;
  for (const [oldKey, newKey] of Object.entries(LEGACY_KEY_MAP)) {
    if (!(oldKey in stored) || newKey in stored) continue;
    stored[newKey] = oldKey === 'currentBreak' ? migratedBreak(stored[oldKey]) : stored[oldKey];
    delete stored[oldKey];
    moved = true;
  }
  if (moved) stored.__settings_migrated_v1 = true;
  return moved;
}

function migratedBreak(value: unknown): unknown {
  if (typeof value !== 'object' || value === null) return value;
  const old = value as StoredObject;
  return {
    start_time: old.startTime ?? old.start_time,
    end_time: old.endTime ?? old.end_time,
    duration: old.duration,
  };
}
