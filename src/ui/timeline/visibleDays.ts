import { addLocalDays, hostDateKey } from '../time/index.ts';

/**
 * The days that a view loads: with the neighbours on either side of what it shows, since the person's zone can
 * differ from the computer's.
 */
export function visibleDayKeys(mode: 'day' | (string & {}), date: Date): string[] {
  const [first, count] = mode === 'day' ? [-1, 3] : [-date.getDay() - 1, 9];
  return Array.from({ length: count }, (_, index) => hostDateKey(addLocalDays(date, first + index)));
}
