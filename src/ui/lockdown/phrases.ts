const comparable = (text: string) => text.trim().toLowerCase();

/** Letter case and outer spaces don't count; inner spaces and punctuation do. */
export const matchesPhrase = (typed: string, phrase: string): boolean =>
  comparable(typed) === comparable(phrase);

export const pickRandom = <T>(list: readonly T[]): T | undefined =>
  list[Math.floor(Math.random() * list.length)];

/** The lists come from other devices unchecked, and a blank phrase would match an empty field. */
export const usablePhrases = (stored: unknown): string[] =>
  Array.isArray(stored) ? stored.filter((phrase) => typeof phrase === 'string' && phrase.trim()) : [];
