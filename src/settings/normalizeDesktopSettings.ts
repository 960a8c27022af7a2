import { COMMON_DEFAULTS, type Settings } from '@workmosaic/shared';
import { copyOfDefaultRows, isNoScanRow, restoreBrowserRows } from './noScanList.ts';

/** The blocker shows one of them at random and accepts it retyped, so there must be a choice. */
const MIN_UNLOCK_PHRASES = 4;

const BUILT_IN_UNLOCK_PHRASES = [
  'I choose to stay on task',
  'I will finish this first',
  'I keep my focus today',
  'I am here to get it done',
];

/** The device's own rules over a whole object or a delta, in place; keys that it lacks stay absent. */
export function normalizeDesktopSettings<T extends Partial<Settings>>(settings: T): T {
  if ('no_scan_list' in settings) {
    const stored: unknown = settings.no_scan_list;
    const list = Array.isArray(stored) ? stored.filter(isNoScanRow) : copyOfDefaultRows();
    restoreBrowserRows(list);
    settings.no_scan_list = list;
  }
  if ('unlock_phrases' in settings && !offersChoice(settings.unlock_phrases)) {
    const shared = COMMON_DEFAULTS.unlock_phrases;
    settings.unlock_phrases = [...(offersChoice(shared) ? shared : BUILT_IN_UNLOCK_PHRASES)];
  }
  return settings;
}

function offersChoice(phrases: unknown): boolean {
  return Array.isArray(phrases) && phrases.length >= MIN_UNLOCK_PHRASES;
}
