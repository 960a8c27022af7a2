/** What the blocker's buttons grant: a break of some minutes, or, with 0, passing this once. Each costs an unblock. */
export const BLOCKER_BREAK_OPTIONS = [
  { label: 'Just this site', minutes: 0 },
  { label: '2 min', minutes: 2 },
  { label: '5 min', minutes: 5 },
  { label: '10 min', minutes: 10 },
  { label: '15 min', minutes: 15 },
] as const;

/** One of them at random, for the phrase to type and the picture to show. */
export const pickRandom = <T>(list: readonly T[]): T | undefined =>
  list[Math.floor(Math.random() * list.length)];
