import { daysIntoWeek } from '@workmosaic/shared';

const twoDigits = (value: number) => String(value).padStart(2, '0');

/** YYYY-MM-DD of what the computer's own calendar shows. */
export function hostDateKey(date: Date): string {
  return `${String(date.getFullYear()).padStart(4, '0')}-${twoDigits(date.getMonth() + 1)}-${twoDigits(date.getDate())}`;
}

export const localDateKey = (instantMs: number): string => hostDateKey(new Date(instantMs));

/** Today by the computer's own clock and zone, whatever zone the settings name. */
export const todayDateKey = (): string => hostDateKey(new Date());

/** Midnight, by the computer's clock, some calendar days later. */
export function addLocalDays(date: Date, days: number): Date {
  return new Date(date.getFullYear(), date.getMonth(), date.getDate() + days);
}

/** On its first two days, the current week is still nearly empty. */
export const hasWeekJustBegun = (today: Date): boolean => daysIntoWeek(today.getDay()) <= 1;

/** The seven days of the date's week. While the current one has just begun, weeks end with today's weekday. */
export function weekOf(date: Date, today = new Date()): Date[] {
  const first = hasWeekJustBegun(today) ? today.getDay() + 1 : undefined;
  const sinceFirst = daysIntoWeek(date.getDay(), first);
  return Array.from({ length: 7 }, (_, index) => addLocalDays(date, index - sinceFirst));
}

/** The day at 12:00 by the computer's clock, where no clock change moves it to another day. */
export function noonOfDate(key: string): Date {
  const [year, month, day] = key.split('-').map(Number);
  return new Date(year, month - 1, day, 12);
}

/** The midnight that ends the instant's day by the computer's clock: 23 to 25 hours after the day began. */
export const endOfLocalDay = (instantMs: number): number => addLocalDays(new Date(instantMs), 1).getTime();

/** How many days an arrow key goes on in a calendar of weeks. */
export const DAYS_BY_ARROW: Partial<Record<string, number>> = {
  ArrowLeft: -1,
  ArrowRight: 1,
  ArrowUp: -7,
  ArrowDown: 7,
};
