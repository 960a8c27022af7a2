import type { OsName, StartupEntries, StartupEntry } from '../platform.ts';

/** The played computer's own list, for as long as it runs; the real one's is left alone. */
export function createStartupEntries(os: OsName): StartupEntries {
  const entries = new Map<string, StartupEntry>();
  return {
    list: () => [...entries.values()],
    set({ name, path, args, enabled }) {
      if (os === 'win32') entries.set(name, { name, command: [`"${path}"`, ...args].join(' '), enabled });
    },
    remove: (name) => void entries.delete(name),
  };
}
