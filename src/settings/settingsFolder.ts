import { join } from 'node:path';
import { findFolderFor } from '../utils/findFolderFor.ts';

export interface SettingsFolderSearch {
  paths: { userData: string; appData: string; home: string };
  argv: readonly string[];
  env: Record<string, string | undefined>;
  cwd: string;
}

export const SETTINGS_FILE = 'workmosaic-settings.json';

const DATA_PATH_ARGUMENT = '--data-path=';

/** The first folder that has settings or can be written to: the one asked for, then the usual places. */
export function findSettingsFolder({ paths, argv, env, cwd }: SettingsFolderSearch): string {
  const custom =
    env.WORKMOSAIC_DATA_PATH ||
    argv.find((argument) => argument.startsWith(DATA_PATH_ARGUMENT))?.slice(DATA_PATH_ARGUMENT.length);
  const candidates = [
    ...(custom ? [custom] : []),
    paths.userData,
    paths.appData,
    join(paths.home, '.workmosaic'),
    join(cwd, 'data'),
  ];
  const folder = findFolderFor(SETTINGS_FILE, candidates);
  if (folder === undefined) throw new Error('Cannot find writable directory for settings storage');
  return folder;
}
