import { messageOf } from '@workmosaic/shared';
import type { Platform, StartupEntry } from '../../platform/platform.ts';
import { logToFile } from '../../utils/logToFile.ts';
import type { LoginAgentSystem } from './backgroundAgent.ts';

/** Also the name of an earlier version's entry, which is thereby replaced and not doubled. */
export const WIN_ITEM_NAME = 'Workmosaic';
/** Windows cuts such a command after 260 characters, so there is no room for more. */
export const AGENT_ARGS = ['--agent'];
const DONE = { ok: true, error: '' };

type Needs = Pick<Platform, 'app' | 'shell' | 'startupEntries'>;

/** Starts the program at logon through a value of the person's Run key; nothing supervises it there. */
export function createWindowsAgent({ app, shell, startupEntries }: Needs): LoginAgentSystem {
  const { executable } = app.paths;
  const ownEntry = () => startupEntries.list().find(({ name }) => name === WIN_ITEM_NAME);

  return {
    isSupported: () => true,
    async register() {
      removeCompetingEntries(startupEntries, executable);
      const entry = ownEntry();
      // A program started from a Run value must not write that key while it runs.
      if (entry && starts(entry, executable, AGENT_ARGS)) return DONE;
      // What the person switched off stays off, however stale its command was.
      const enabled = entry?.enabled ?? true;
      startupEntries.set({ name: WIN_ITEM_NAME, path: executable, args: AGENT_ARGS, enabled });
      return DONE;
    },
    async unregister() {
      startupEntries.remove(WIN_ITEM_NAME);
      return DONE;
    },
    async status() {
      const entry = ownEntry();
      if (!entry) return 'not-registered';
      return entry.enabled ? 'enabled' : 'requires-approval';
    },
    async openSettings() {
      // An edition of Windows without this page refuses, and the person must hear of it.
      await shell.openExternal('ms-settings:startupapps');
      return true;
    },
  };
}

function starts({ path, args }: StartupEntry, executable: string, wanted: readonly string[]): boolean {
  return path.toLowerCase() === executable.toLowerCase() && args.join(' ') === wanted.join(' ');
}

/** An earlier version left an entry that opens the window at logon: the bare program, under another name. */
function removeCompetingEntries(entries: Needs['startupEntries'], executable: string): void {
  try {
    for (const entry of entries.list()) {
      if (entry.name === WIN_ITEM_NAME || !starts(entry, executable, [])) continue;
      entries.remove(entry.name);
      logToFile(`[AGENT] Removed competing login item "${entry.name}"`);
    }
  } catch (error) {
    logToFile(`[AGENT] Legacy login-item cleanup failed: ${messageOf(error)}`);
  }
}
