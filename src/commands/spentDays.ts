/**
 * The local days that this device has spent, by their dates: whether the person kept within their allowance, or null
 * once the streak counts the day. A clock that is set forward and back, or a flight west, brings a date a second time.
 */
export type SpentDays = Readonly<Record<string, boolean | null>>;

const MOST_DAYS = 60;

export function withDay(days: SpentDays, date: string, isWithin: boolean): SpentDays {
  if (date in days) return days;
  return Object.fromEntries([...Object.entries(days), [date, isWithin]].slice(-MOST_DAYS));
}

/** The days after another device has counted those before `date`. */
export function countedBefore(days: SpentDays, date: string): SpentDays {
  return Object.fromEntries(
    Object.entries(days).map(([day, isWithin]) => [day, day < date ? null : isWithin]),
  );
}

/** The last day before the date that waits to be counted, and on which the allowance was used up. */
export const lastOverspent = (days: SpentDays, date: string): string | undefined =>
  uncounted(days).findLast((day) => day < date && days[day] === false);

/** The first day that waits to be counted. */
export function firstUncounted(days: SpentDays): string | undefined {
  return uncounted(days)[0];
}

/** Counts every day that waits, the oldest first: each one more, or back to nothing. */
export function countDays(streak: number, days: SpentDays): { streak: number; days: SpentDays } {
  const waiting = uncounted(days);
  return {
    streak: waiting.reduce((count, day) => (days[day] ? count + 1 : 0), streak),
    days: { ...days, ...Object.fromEntries(waiting.map((day) => [day, null])) },
  };
}

const uncounted = (days: SpentDays) =>
  Object.keys(days)
    .filter((day) => days[day] !== null)
    .sort();
