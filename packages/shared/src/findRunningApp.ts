/** Windows lists a process with its ending, and names its windows without. */
const comparable = (name: string) =>
  name
    .trim()
    .toLowerCase()
    .replace(/\.exe$/, '');

const wordsOf = (name: string) => comparable(name).match(/[\p{L}\p{N}]+/gu) ?? [];

export const isSameApp = (a: string, b: string): boolean => comparable(a) === comparable(b);

function containsWords(name: string, part: string): boolean {
  const words = wordsOf(part);
  return words.length > 0 && ` ${wordsOf(name).join(' ')} `.includes(` ${words.join(' ')} `);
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
  const similar = running.filter(({ name }) => containsWords(name, appName) || containsWords(appName, name));
  return similar.length === 1 ? similar[0] : undefined;
}
