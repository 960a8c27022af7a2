import { shiftDateKey } from './shiftDateKey.ts';

/** As `Date` numbers weekdays: weeks begin on Sunday. */
const FIRST_WEEKDAY = 0;

/** The weekdays in the order of a week. */
export const WEEK: readonly number[] = Array.from({ length: 7 }, (_, index) => (FIRST_WEEKDAY + index) % 7);

/** How many days of its week lie before a weekday. */
export const daysIntoWeek = (weekday: number, first = FIRST_WEEKDAY): number => (weekday - first + 7) % 7;

/** The key of the day on which a day's week begins. */
export const weekStartOf = (key: string): string =>
  shiftDateKey(key, -daysIntoWeek(new Date(key).getUTCDay()));
