/** What the blocker's buttons grant: a break of some minutes, or, with 0, passing this once. Each costs an unblock. */
export const BLOCKER_BREAK_OPTIONS = [
  { label: 'Just this site', minutes: 0 },
  { label: '2 min', minutes: 2 },
  { label: '5 min', minutes: 5 },
  { label: '10 min', minutes: 10 },
  { label: '15 min', minutes: 15 },
] as const;

/** The pictures that the blocker shows to those who prefer a smile to a sign. */
export const BLOCKER_IMAGES: readonly string[] = Array.from(
  { length: 21 },
  (_, index) => new URL(`./images/block${index + 1}.webp`, import.meta.url).href,
);
