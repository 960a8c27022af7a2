/**
 * The rules and fixed texts of blocking, as its screens show them: the tabs and settings of the Blocks page, the
 * schedule editor, the calendar of past blocks, the letter tiles that stand in for pictures, and the blocker
 * window's choices. All of it is pure but the two sets of pictures that failed to load.
 */
export {
  MONTH_NAMES,
  MONTH_SHORT_NAMES,
  monthRangeInZone,
  ONE_DAY_MS,
  WEEKDAY_LETTERS,
  WEEKDAY_SHORT_NAMES,
} from '../time/index.ts';
export * from './blockerWindow.ts';
export * from './blockHistory.ts';
export * from './favicons.ts';
export * from './rules.ts';
export * from './schedule.ts';
export * from './settingsTexts.ts';
