/** The names that were given, or else all. A misspelt one ends the program: nothing would be done, without a fault. */
export function chosenNames(given: readonly string[], all: readonly string[]): readonly string[] {
  const unknown = given.filter((name) => !all.includes(name));
  if (unknown.length === 0) return given.length > 0 ? given : all;
  console.error(`There is no ${unknown.join(', ')}. Choose from ${all.join(', ')}.`);
  process.exit(2);
}
