import { markdownText, orElse } from '@workmosaic/shared';
import type { SqliteDatabase } from '../../../storage/index.ts';
import { mentions } from '../blocks.ts';
import { paragraphs, todayLine } from '../format.ts';
import { likeClauses, queryOf, SEARCH_ROW_CAP, searchDocument, searchRangeOf } from '../search.ts';
import { columnsOf, readSettingsFile, type ToolSources } from '../sources.ts';
import { runStatement, sqlOf } from '../sqlStatement.ts';
import { asTool, EarlyReply, isPresent, type ToolArguments, withClose } from '../toolReply.ts';
import { Members, memberLines } from './members.ts';
import { listTeams, resolveTeam, type TeamFile, withFile } from './teamFiles.ts';
import { personTimeline, teamSummary } from './teamReports.ts';
import { linksAvailable, readBlocks, type TeamCall } from './teamRows.ts';

const NO_TEAM_DATA =
  'No team data yet. Data arrives after members join the team and the Workmosaic app ingests their bundles. Keep the app running and ask again later.';

/** Tools over the teams' stores. They never open the store of the person's own history. */
export function createTeamTools(sources: ToolSources) {
  function withTeam(args: ToolArguments, answer: (call: TeamCall, args: ToolArguments) => string): string {
    const teams = listTeams(sources);
    const text =
      teams.length > 0 &&
      withFile(resolveTeam(teams, args.team).file, (db) => {
        const members = new Members(db);
        const isEmpty = members.roster.length === 0 && members.blocksThrough.size === 0;
        return !isEmpty && answer({ ...readSettingsFile(sources).moment, db, members }, args);
      });
    if (!text) throw new EarlyReply({ text: NO_TEAM_DATA });
    return text;
  }

  function listMembers(args: ToolArguments): string {
    const { moment } = readSettingsFile(sources);
    const teams = listTeams(sources);
    const ofTeam = ({ id, name, file }: TeamFile) => {
      const list = withFile(file, (db) => isReadable(db) && memberLines(db, new Members(db), moment));
      return paragraphs(`## ${markdownText(name ?? id)}`, list || "Could not read this team's data.");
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
      return withTeam(args, ({ db }) => runStatement(sql, () => ensureTeamView(db), ['id', 'team_id']));
    }),
  };
  return withClose(tools, () => {});
}

/** SQLite opens a file that is no database without complaint, and fails only at the first read. */
const isReadable = (db: SqliteDatabase) => orElse(() => db.pragma('schema_version') !== undefined, false);

/** Team blocks have no session id, so a member's blocks of one day with the same title are grouped in its place. */
function searchTeam(call: TeamCall, query: string, args: ToolArguments): string {
  const { db, members } = call;
  const range = searchRangeOf(args, call.today);
  const scope = {
    ...range,
    memberId: isPresent(args.member) ? members.resolveMember(args.member) : undefined,
  };
  const { condition, patterns } = likeClauses(query, ['title', 'description']);
  const read = (where: string, limit: number) =>
    readBlocks(db, scope, `AND ${where} ORDER BY start_ms DESC LIMIT ${limit}`, { query, ...patterns });
  const candidates = read(condition, SEARCH_ROW_CAP + 1);
  const byText = candidates
    .slice(0, SEARCH_ROW_CAP)
    .filter((row) => mentions([row.title, row.description], row.activity, query.toLowerCase()));
  const byTicket = orElse(
    () => read('(item_key = @query COLLATE NOCASE OR item_ref = @query)', SEARCH_ROW_CAP),
    [],
  );
  const rows = new Map([...byText, ...byTicket].map((row) => [`${row.member_user_id}|${row.id}`, row]));
  const hits = [...rows.values()].map((row) => ({
    ...row,
    group: `${row.member_user_id}|${row.local_date}|${row.title}`,
    who: members.nameFor(row.member_user_id),
  }));
  return searchDocument({ query, range, hits, truncated: candidates.length > SEARCH_ROW_CAP }, call);
}

/** The views only leave out columns that are of no use. They protect nothing: the person may read the whole file. */
function ensureTeamView(db: SqliteDatabase): SqliteDatabase {
  const seconds = columnsOf(db, 'team_blocks').includes('active_seconds') ? 'active_seconds,' : '';
  const hasLinks = linksAvailable(db);
  db.pragma('temp_store = MEMORY');
  db.exec(`CREATE TEMP VIEW team_blocks AS
    SELECT member_user_id, member_name, local_date, tz, title, start_ms, end_ms, active_minutes, ${seconds}
      description, surfaces, activity, staged_at ${hasLinks ? ', item_ref, item_key, item_url' : ''}
    FROM main.team_blocks`);
  if (hasLinks) {
    db.exec(`CREATE TEMP VIEW work_items AS
      SELECT member_user_id, source, ref AS item_ref, key, url, title, status, status_cat, resolved_at, staged_at
      FROM main.team_work_items`);
  }
  return db;
}
