import { join } from 'node:path';
import { SETTINGS_FILE } from '../../settings/index.ts';
import { createSoloTools } from './solo/soloTools.ts';
import { createTeamTools } from './team/teamTools.ts';

export interface ToolSetOptions {
  userDataDir: string;
  /** Given when the settings file was moved out of the user-data folder. */
  settingsFile?: string;
  /** Without a mode, the tools read the person's own history. */
  mode?: string | null;
  now?: () => number;
}

export type ToolSet = ReturnType<typeof createSoloTools | typeof createTeamTools>;

/** Every store is opened read-only, and no tool writes anything. */
export function createTools({
  userDataDir,
  settingsFile = join(userDataDir, SETTINGS_FILE),
  mode = null,
  now = Date.now,
}: ToolSetOptions): ToolSet {
  if (mode !== null && mode !== 'team') throw new Error(`unknown mode: ${mode}`);
  return (mode === 'team' ? createTeamTools : createSoloTools)({ userDataDir, settingsFile, now });
}
