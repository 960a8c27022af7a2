/** The days of a schedule by the names that it stores, with the letter that stands for each. */
export const WEEKDAY_CHIPS = [
  { key: 'Mon', letter: 'M' },
  { key: 'Tue', letter: 'T' },
  { key: 'Wed', letter: 'W' },
  { key: 'Thu', letter: 'T' },
  { key: 'Fri', letter: 'F' },
  { key: 'Sat', letter: 'S' },
  { key: 'Sun', letter: 'S' },
] as const;

export const SCHEDULE_STEP_MINUTES = 15;
export const MINUTES_PER_DAY = 1440;

/** A schedule that ends at midnight stores 0, which the slider shows at its right end. */
export const endToDisplay = (minute: number): number => (minute === 0 ? MINUTES_PER_DAY : minute);
export const displayToEnd = (minute: number): number => (minute === MINUTES_PER_DAY ? 0 : minute);
