/**
 * Blocking, as several screens show it: its rules, schedule and fixed texts, the calendar of past blocks, and the
 * rows and the dialog of what was held back on a day. The page that edits it is in `blockingPage`.
 */
export { MONTH_NAMES, monthRangeInZone } from '../time/index.ts';
export { BlockEventRow, blockLabel } from './BlockEventRow.tsx';
export * from './blockHistory.ts';
export { DayBlocksPopup } from './DayBlocksPopup.tsx';
export { EmptyDayBlocks } from './EmptyDayBlocks.tsx';
export * from './rules.ts';
export * from './schedule.ts';
export * from './settingsTexts.ts';
export { type BlockActions, useBlockActions } from './useBlockActions.ts';
export { useBlockHistory } from './useBlockHistory.ts';
export { useDayBlocks } from './useDayBlocks.ts';
