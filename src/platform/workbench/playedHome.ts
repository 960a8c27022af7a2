import { join } from 'node:path';
import type { Environment, OsName } from '../platform.ts';

/** The switches of whoever develops this program; all other variables of the real machine stay outside. */
const DEVELOPER_SWITCH = /^(DEBUG$|WINDOWS_HELPER_DEBUG$|WM_|WORKMOSAIC_)/;

/** The folder that `APPDATA` names on Windows. */
export const roamingOf = (home: string) => join(home, 'AppData', 'Roaming');

/** The folders and variables of a played computer, all inside the played person's home. */
export function playedHome(os: OsName, home: string) {
  const system = join(home, '.system');
  const appData = {
    darwin: join(home, 'Library', 'Application Support'),
    win32: roamingOf(home),
    linux: join(home, '.config'),
  }[os];
  const env: Environment = {
    ...Object.fromEntries(Object.entries(process.env).filter(([name]) => DEVELOPER_SWITCH.test(name))),
    HOME: home,
    ...(os === 'win32' && {
      USERPROFILE: home,
      APPDATA: appData,
      LOCALAPPDATA: join(home, 'AppData', 'Local'),
      ProgramData: join(system, 'ProgramData'),
      ProgramFiles: join(system, 'Program Files'),
      'ProgramFiles(x86)': join(system, 'Program Files (x86)'),
    }),
  };
  const paths = {
    home,
    appData,
    downloads: join(home, 'Downloads'),
    systemApplications: [join(system, 'Applications'), join(system, 'System', 'Applications')],
  };
  return { env, paths };
}

export type PlayedHome = ReturnType<typeof playedHome>;
