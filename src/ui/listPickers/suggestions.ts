export interface InstalledApp {
  name: string;
  isSuggested: boolean;
}

const MOST_SUGGESTIONS = 10;

/** Without a text the suggested applications; with one, those that begin with it, then those that contain it. */
export function suggestApps(
  text: string,
  installedApps: readonly InstalledApp[],
  excludeApps: readonly string[],
): string[] {
  const query = text.trim().toLowerCase();
  const excluded = new Set(excludeApps.map((name) => name.toLowerCase()));
  const names = installedApps
    .filter(({ name }) => !excluded.has(name.toLowerCase()))
    .filter(({ name, isSuggested }) => (query ? name.toLowerCase().includes(query) : isSuggested))
    .map(({ name }) => name);
  const rank = (name: string) => (name.toLowerCase().startsWith(query) ? 0 : 1);
  if (query) names.sort((a, b) => rank(a) - rank(b) || a.localeCompare(b));
  return names.slice(0, MOST_SUGGESTIONS);
}
