/**
 * The cards about one day that Home and the Timeline page share, the summary that they draw, and the card that
 * tells of rows that could not be read.
 */

export {
  BlockedRow,
  DayCard,
  DistractionsBlockedCard,
  HOME_TOP_SURFACES,
  TimeByCategoryCard,
  TopAppsCard,
} from './dayCards.tsx';
export { ReadFailure } from './ReadFailure.tsx';
export { useDaySummary } from './useDaySummary.ts';
