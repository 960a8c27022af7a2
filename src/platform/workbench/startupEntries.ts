import type { OsName, StartupEntries, StartupEntry } from '../platform.ts';

/** The played computer's own list, for as long as it runs; the real one's is left alone. */
export function createStartupEntries(os: OsName): StartupEntries {
  const entries = new Map<string, StartupEntry>();
  return {
    list: async () => [...entries.values()],
    set(entry) {
      if (os === 'win32') entries.set(entry.name, entry);
    },
    remove: (name) => void entries.delete(name),
  };
}
