interface ComparableName {
  name: string;
  /** The name's words, each between two spaces, so that a search for one name in another finds whole words only. */
  words: string;
}

/** Prepared names are kept, because every change of focus compares whole lists, whose entries hardly ever change. */
const knownNames = new Map<string, ComparableName>();
const MOST_KNOWN_NAMES = 10_000;

function comparable(text: string): ComparableName {
  let known = knownNames.get(text);
  if (known) return known;
  // Windows lists a process with its ending, and names its windows without.
  const name = text
    .normalize()
    .trim()
    .toLowerCase()
    .replace(/\.exe$/, '');
  known = { name, words: ` ${name} `.replace(/[^\p{L}\p{M}\p{N}]+/gu, ' ') };
  if (knownNames.size >= MOST_KNOWN_NAMES) knownNames.clear();
  knownNames.set(text, known);
  return known;
}

/** A short word stands in the names of too many applications to mean one of them. */
const LONGEST_SHORT_NAME = 3;
const isShort = (words: string) => words.replaceAll(' ', '').length <= LONGEST_SHORT_NAME;

export const isSameApp = (a: string, b: string): boolean => comparable(a).name === comparable(b).name;

/**
 * Whether a list of applications holds this one: by its name, or by whole words of it ("Chrome" is "Google Chrome",
 * "Word" isn't "1Password"). A short entry is only the application of that very name.
 */
export function isAppListed(entries: readonly string[], appName: string): boolean {
  const app = comparable(appName);
  if (app.name === '') return false;
  return entries.some((entry) => {
    const { name, words } = comparable(entry);
    return name === app.name || (app.words.includes(words) && !isShort(words));
  });
}

/**
 * The running application that a name means, for ending it. The very name comes first. Else one name may hold the
 * other as whole words ("Code" in "Visual Studio Code", not in "Xcode"), if only one application fits that way.
 */
export function findRunningApp<App extends { name: string }>(
  running: readonly App[],
  appName: string,
): App | undefined {
  const same = running.find(({ name }) => isSameApp(name, appName));
  if (same) return same;
  const similar = running.filter(({ name }) => isAppListed([appName], name) || isAppListed([name], appName));
  return similar.length === 1 ? similar[0] : undefined;
}
