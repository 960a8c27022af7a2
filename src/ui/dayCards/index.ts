/**
 * The cards about one day that Home and the Timeline page share, the summary that they draw, the card that tells
 * of rows that could not be read, and the line below an empty timeline.
 */

export {
  BlockedRow,
  COUNTS_ELSEWHERE,
  DayCard,
  DistractionsBlockedCard,
  HOME_TOP_SURFACES,
  TimeByCategoryCard,
  TopAppsCard,
} from './dayCards.tsx';
export { ReadFailure } from './ReadFailure.tsx';
export { TimelineHint } from './TimelineHint.tsx';
export { useDaySummary } from './useDaySummary.ts';
