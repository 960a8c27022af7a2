import { markdownText, orElse } from '@workmosaic/shared';
import type { SqliteDatabase } from '../../../storage/index.ts';
import { BLOCKS_OF_DAY, defineBlockTexts, hasPackedDays, storedDays } from '../../../teams/index.ts';
import { paragraphs, todayLine } from '../format.ts';
import { queryOf } from '../search.ts';
import { columnsOf, openReadOnly, readSettingsFile, type ToolSources } from '../sources.ts';
import { runStatement, sqlOf } from '../sqlStatement.ts';
import { asTool, EarlyReply, refusal, type ToolArguments, withClose } from '../toolReply.ts';
import { Members, memberLines } from './members.ts';
import { listTeams, resolveTeam, type TeamFile, withFile } from './teamFiles.ts';
import { personTimeline, teamSummary } from './teamReports.ts';
import { linksAvailable, type TeamCall } from './teamRows.ts';
import { searchTeam } from './teamSearch.ts';

const NO_TEAM_DATA =
  'No team data yet. Data arrives after members join the team and the Workmosaic app ingests their bundles. Keep the app running and ask again later.';

const UNREADABLE = "Could not read this team's data.";

/** Tools over the teams' stores. They never open the store of the person's own history. */
export function createTeamTools(sources: ToolSources) {
  function withTeam(args: ToolArguments, answer: (call: TeamCall, args: ToolArguments) => string): string {
    const teams = listTeams(sources);
    if (teams.length === 0) throw new EarlyReply({ text: NO_TEAM_DATA });
    const text = withFile(resolveTeam(teams, args.team).file, (db) => {
      const store = openStore(db);
      if (!store) return null;
      const isEmpty = store.members.roster.length === 0 && store.members.blocksThrough.size === 0;
      return isEmpty ? NO_TEAM_DATA : answer({ ...readSettingsFile(sources).moment, ...store }, args);
    });
    if (text === null) throw refusal(UNREADABLE);
    return text;
  }

  function listMembers(args: ToolArguments): string {
    const { moment } = readSettingsFile(sources);
    const teams = listTeams(sources);
    const ofTeam = ({ id, name, file }: TeamFile) => {
      const list = withFile(file, (db) => {
        const store = openStore(db);
        return store && memberLines(db, store.members, moment);
      });
      return paragraphs(`## ${markdownText(name ?? id)}`, list || UNREADABLE);
    };
    const lists =
      teams.length > 1 && !args.team
        ? teams.map(ofTeam)
        : [withTeam(args, ({ db, members }) => memberLines(db, members, moment))];
    return paragraphs('# Team members', ...lists, todayLine(moment));
  }

  const tools = {
    list_members: asTool(listMembers),
    team_summary: asTool((args) => withTeam(args, teamSummary)),
    person_timeline: asTool((args) => withTeam(args, personTimeline)),
    search_tasks: asTool((args) => {
      const query = queryOf(args);
      return withTeam(args, (call) => searchTeam(call, query, args));
    }),
    query: asTool((args) => {
      const sql = sqlOf(args);
      return withTeam(args, ({ db }) => runTeamStatement(sql, db));
    }),
  };
  return withClose(tools, () => {});
}

/** Null for a file that is no database: SQLite opens it without complaint, and fails only at the first read. */
function openStore(db: SqliteDatabase) {
  return orElse(() => {
    const days = storedDays(db);
    return { db, days, members: new Members(db, days) };
  }, null);
}

/**
 * Runs a statement on views that have a row for each block, as it was before blocks were packed. They leave out columns
 * that are of no use, and protect nothing: the person may read the whole file.
 */
function runTeamStatement(sql: string, db: SqliteDatabase): string {
  const packs = hasPackedDays(db) ? openReadOnly(db.name) : null;
  try {
    return runStatement(sql, () => ensureTeamViews(db, packs), ['id', 'team_id']);
  } finally {
    packs?.close();
  }
}

function ensureTeamViews(db: SqliteDatabase, packs: SqliteDatabase | null): SqliteDatabase {
  const seconds = columnsOf(db, 'team_blocks').includes('active_seconds')
    ? 'active_seconds'
    : 'NULL AS active_seconds';
  const hasLinks = linksAvailable(db);
  const rows = (texts: string, links: string) => `
    SELECT member_user_id, member_name, local_date, tz, title, start_ms, end_ms, active_minutes, ${seconds}, ${texts},
      staged_at ${hasLinks ? links : ''}`;
  const links = ', item_ref, item_key, item_url';
  const loose = `${rows('description, surfaces, activity', links)} FROM main.team_blocks`;
  db.pragma('temp_store = MEMORY');
  if (packs) {
    defineBlockTexts(db, packs);
    const texts = `description_of(number) AS description, surfaces_of(number) AS surfaces, activity_of(number) AS activity`;
    const packed = `${rows(texts, links)} FROM main.packed_days JOIN main.${BLOCKS_OF_DAY}`;
    const isAllPacked = db.prepare('SELECT 1 FROM main.team_blocks LIMIT 1').get() === undefined;
    db.exec(`CREATE TEMP VIEW team_blocks AS ${isAllPacked ? packed : `${packed} UNION ALL ${loose}`}`);
  } else db.exec(`CREATE TEMP VIEW team_blocks AS ${loose}`);
  if (hasLinks) {
    db.exec(`CREATE TEMP VIEW work_items AS
      SELECT member_user_id, source, ref AS item_ref, key, url, title, status, status_cat, resolved_at, staged_at
      FROM main.team_work_items`);
  }
  return db;
}
