/** Where the stores and keys of teams lie in the program's folder. */
import { readdirSync } from 'node:fs';
import { join } from 'node:path';

/** The only form of a team's id that may become part of a file name. */
export const TEAM_ID_RE = /^[A-Za-z0-9-]{1,64}$/;
/** The single store that earlier versions had for all teams. */
export const LEGACY_TEAM_DB = 'team.sqlite';
export const KEY_PREFIXES = ['key', 'mkey', 'device'] as const;
export type KeyPrefix = (typeof KEY_PREFIXES)[number];

export const teamDbName = (teamId: string): string => `team-${teamId}.sqlite`;

export const keyFile = (userDataDir: string, prefix: KeyPrefix, id: string): string =>
  join(userDataDir, 'teams', `${prefix}-${id}.bin`);

/** Empty for a folder that can't be read. */
export function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}

const idsIn = (folder: string, name: RegExp): string[] =>
  namesIn(folder).flatMap((found) => name.exec(found)?.[1] ?? []);

export const listTeamDbIds = (userDataDir: string): string[] => idsIn(userDataDir, /^team-(.+)\.sqlite$/);

export const keyFileIds = (userDataDir: string, prefix: KeyPrefix): string[] =>
  idsIn(join(userDataDir, 'teams'), new RegExp(`^${prefix}-(.+)\\.bin$`));

/** The teams that this computer holds a key of, as an owner's or as a manager's copy. */
export const listKeyIds = (userDataDir: string): string[] => [
  ...new Set([...keyFileIds(userDataDir, 'key'), ...keyFileIds(userDataDir, 'mkey')]),
];

/** The path of a team's store; without an id, of the only store there is. Empty where that leaves none, or several. */
export function teamFile(userDataDir: string, teamId?: string | null): string {
  if (teamId) return TEAM_ID_RE.test(teamId) ? join(userDataDir, teamDbName(teamId)) : '';
  const ids = listTeamDbIds(userDataDir);
  return ids.length === 1 ? join(userDataDir, teamDbName(ids[0])) : '';
}
