import { win32 } from 'node:path';
import { messageOf } from '@workmosaic/shared';
import type { Environment, Platform, StartupEntry } from '../../platform/platform.ts';
import { logToFile } from '../../utils/logToFile.ts';
import { executeCommand } from '../../utils/runCommand.ts';
import type { LoginAgentSystem } from './backgroundAgent.ts';

/** Also the name of an earlier version's entry, which is thereby replaced and not doubled. */
export const WIN_ITEM_NAME = 'Workmosaic';
/** Windows cuts such a command after 260 characters, so there is no room for more. */
export const AGENT_ARGS = ['--agent'];
const RUN_KEY = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Run';
const DONE = { ok: true, error: '' };

type Needs = Pick<Platform, 'app' | 'shell' | 'startupEntries' | 'tools'>;

/** Starts the program at logon through a value of the person's Run key; nothing supervises it there. */
export function createWindowsAgent(
  { app, shell, startupEntries, tools }: Needs,
  runTool = (command: string, args: readonly string[]) => executeCommand(tools, command, args),
): LoginAgentSystem {
  const { executable } = app.paths;
  const ownEntry = (): StartupEntry | undefined =>
    startupEntries.list().find(({ name }) => name === WIN_ITEM_NAME);

  async function readRunValue(): Promise<string | null> {
    const args = ['query', RUN_KEY, '/v', WIN_ITEM_NAME];
    // The tool's code 1 means that there is no such value.
    const output = await runTool(regTool(app.env), args).catch(() => '');
    return /^.*?\sREG_(?:EXPAND_)?SZ[ \t]+(.*)$/m.exec(output)?.[1]?.trim() ?? null;
  }

  return {
    isSupported: () => true,
    async register() {
      removeCompetingEntries(startupEntries, executable);
      // A program started from a Run value must not write that key while it runs.
      if (startsAgent(await readRunValue(), executable)) return DONE;
      // What the person switched off stays off, however stale its command was.
      const enabled = ownEntry()?.enabled ?? true;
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

/** A launch at logon inherits next to no environment, so the tool is named by its place. */
function regTool(env: Environment): string {
  return win32.join(env.SystemRoot || 'C:\\Windows', 'System32', 'reg.exe');
}

function startsAgent(command: string | null, executable: string): boolean {
  const [, quoted, word, rest = ''] = /^(?:"([^"]*)"|(\S+))(.*)$/.exec(command ?? '') ?? [];
  return isSamePath(quoted ?? word ?? '', executable) && rest.trim() === AGENT_ARGS.join(' ');
}

/** An earlier version left an entry that opens the window at logon: the bare program, under another name. */
function removeCompetingEntries(entries: Needs['startupEntries'], executable: string): void {
  try {
    for (const { name, command } of entries.list()) {
      if (name === WIN_ITEM_NAME || !isSamePath(command.replace(/^"|"$/g, ''), executable)) continue;
      entries.remove(name);
      logToFile(`[AGENT] Removed competing login item "${name}"`);
    }
  } catch (error) {
    logToFile(`[AGENT] Legacy login-item cleanup failed: ${messageOf(error)}`);
  }
}

function isSamePath(path: string, other: string): boolean {
  return path.toLowerCase() === other.toLowerCase();
}
