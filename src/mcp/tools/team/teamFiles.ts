import { join } from 'node:path';
import { orElse } from '@workmosaic/shared';
import type { SqliteDatabase } from '../../../storage/index.ts';
import { isAnotherAccounts, listTeamDbIds, teamDbName } from '../../../teams/index.ts';
import { openReadOnly, readSettingsFile, selectValues, type ToolSources } from '../sources.ts';
import { refusal } from '../toolReply.ts';

export interface TeamFile {
  id: string;
  file: string;
  name: string | null;
}

/**
 * Null where the file doesn't open. The file is closed after every call: an open handle would go on reading a store
 * that the program has deleted together with the team's key, and on Windows it would prevent the deletion.
 */
export function withFile<Result>(file: string, read: (db: SqliteDatabase) => Result): Result | null {
  const db = openReadOnly(file);
  try {
    return db && read(db);
  } finally {
    db?.close();
  }
}

export function teamMeta(db: SqliteDatabase, column: 'name' | 'context'): string | null {
  return orElse(() => selectValues(db, `SELECT ${column} FROM team_meta`)[0] || null, null);
}

/** The teams of the account that signed in last; all teams on this computer when no account is known. */
export function listTeams(sources: ToolSources): TeamFile[] {
  const { userDataDir } = sources;
  const { lastUserId } = readSettingsFile(sources);
  return listTeamDbIds(userDataDir)
    .map((id) => {
      const file = join(userDataDir, teamDbName(id));
      return { id, file, name: withFile(file, (db) => teamMeta(db, 'name')) };
    })
    .filter(({ file }) => !lastUserId || !isAnotherAccounts(file, lastUserId))
    .sort((a, b) => a.id.localeCompare(b.id));
}

export function resolveTeam(teams: readonly TeamFile[], argument: unknown): TeamFile {
  const wanted = String(argument ?? '').trim();
  const labels = teams.map(({ id, name }) => (name ? `${name} (${id})` : id)).join(', ');
  if (wanted === '') {
    if (teams.length === 1) return teams[0];
    throw refusal(`Several teams are on this computer. Pass team with one of: ${labels}.`);
  }
  const named = teams.filter(({ name }) => name?.toLowerCase() === wanted.toLowerCase());
  const team = teams.find(({ id }) => id === wanted) ?? (named.length === 1 && named[0]);
  if (team) return team;
  if (named.length === 0) throw refusal(`No team matches "${wanted}". Teams on this computer: ${labels}.`);
  const ids = named.map(({ id }) => id).join(', ');
  throw refusal(`${named.length} teams are named "${wanted}": ${ids}. Pass the team id instead.`);
}
