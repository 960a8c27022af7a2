/** What a tortured day left beside its timeline, read from the files of the program and of the backend. */
import { join } from 'node:path';
import { groupBy, messageOf, ONE_DAY_MS, ONE_MINUTE_MS } from '@workmosaic/shared';
import Database from 'better-sqlite3';
import { BLOCKS_OF_DAY } from '../../src/teams/index.ts';
import { LINK_MIN_GROUP_ACTIVE_SEC } from '../../src/workItems/links/groupSoloRows.ts';
import { filesBelow } from './filesBelow.ts';
import type { Gap } from './torturedDay.ts';

export const BACKEND_FILE = 'backend/backend.sqlite';
const TIMELINES = /^(user|colleagues\/[^/]+)\/task-events\.sqlite$/;
const OWN_TIMELINE = /^user\/task-events\.sqlite$/;
const TEAM_STORES = /^user\/team-.*\.sqlite$/;
const ON_THE_WAY_MS = 60 * ONE_MINUTE_MS;

/** `name` is the same on every run of a recording. A fact that rests on a stretch of the day tells which. */
interface Fact {
  name: string;
  fromMs?: number;
  toMs?: number;
}

const extentOfRows = `unixepoch(min(occurred_at)) * 1000 AS fromMs,
  max(unixepoch(occurred_at) + duration_minutes * 60) * 1000 AS toMs`;

const KINDS = {
  'done entry': {
    files: OWN_TIMELINE,
    sql: `SELECT entry.local_date || ' ' || entry.title AS name, ${extentOfRows} FROM done_entries AS entry
      LEFT JOIN task_events AS row USING (user_id, local_date, session_id) GROUP BY entry.rowid`,
  },
  link: {
    files: OWN_TIMELINE,
    sql: `SELECT link.local_date || ' ' || title || ' ' || item_key AS name, ${extentOfRows}
      FROM work_item_links AS link JOIN task_events ON id = block_id GROUP BY name`,
  },
  push: {
    files: /^user\/work-outcomes\.sqlite$/,
    sql: "SELECT repo || ' ' || head AS name FROM work_outcomes",
  },
  block: {
    files: /^user\/blocks\/.*\.sqlite$/,
    // An application is blocked only if the backend has judged it in time.
    sql: `SELECT substr(occurred_at, 1, 13) || ' ' || url AS name, unixepoch(occurred_at) * 1000 AS fromMs,
      unixepoch(occurred_at) * 1000 AS toMs FROM blocks WHERE url IS NOT NULL`,
  },
  "member's day": {
    files: TEAM_STORES,
    sql: `SELECT display_name || ' ' || local_date AS name FROM team_days JOIN team_roster USING (member_user_id)`,
  },
  mail: {
    files: new RegExp(`^${BACKEND_FILE}$`),
    // A recap's subject goes on with the day's figures.
    sql: `SELECT recipient || ' ' || iif(subject LIKE 'Your %', substr(subject, 1, instr(subject, ':')), subject) AS name
      FROM mails`,
  },
};

type Kind = keyof typeof KINDS;
export type Facts = Record<Kind, Fact[]>;
/** Kinds of facts that never change or vanish once they are there. */
export const LASTING_FACTS: Kind[] = ['done entry', 'push', 'block', "member's day"];

/** Nothing where the file can't be read, as on a full disk. */
export function select<Row = Record<string, unknown>>(path: string, sql: string): Row[] {
  let db: Database.Database | undefined;
  try {
    db = new Database(path, { readonly: true });
    return db.prepare<[], Row>(sql).all();
  } catch (error) {
    // A query that is wrong must not pass for one that finds nothing wrong.
    if (/no such column|ambiguous|syntax/.test(messageOf(error))) throw error;
    return [];
  } finally {
    db?.close();
  }
}

function selectFrom<Row>(folder: string, files: RegExp, sql: string): Row[] {
  const found = filesBelow(folder).filter((file) => files.test(file));
  return found.flatMap((file) => select<Row>(join(folder, file), sql));
}

export function readFacts(folder: string): Facts {
  const kinds = Object.entries(KINDS).map(([kind, { files, sql }]) => [kind, selectFrom(folder, files, sql)]);
  return Object.fromEntries(kinds);
}

/** Tells what is there twice, and what is missing although the program could record all that it rests on. */
export function compareFacts(expected: Facts, actual: Facts, gaps: readonly Gap[]): string[] {
  const isExcused = ({ fromMs, toMs }: Fact) =>
    fromMs &&
    toMs &&
    gaps.some((gap) => gap.fromMs <= toMs + ONE_MINUTE_MS && gap.toMs >= fromMs - ONE_MINUTE_MS);
  return (Object.keys(KINDS) as Kind[]).flatMap((kind) => {
    const found = groupBy(actual[kind], ({ name }) => name);
    const lost = expected[kind].filter((fact) => !found.has(fact.name) && !isExcused(fact));
    const doubled = [...found].filter(([, same]) => same.length > 1);
    return [
      ...lost.map(({ name }) => `${kind} lost: ${name}`),
      ...doubled.map(([name]) => `${kind} doubled: ${name}`),
    ];
  });
}

/** The members' settled rows, of the days that they share, which the owner's store doesn't hold exactly once. */
export function unsharedRows(folder: string): string[] {
  type Row = { member: string; day: string; startMs: number; title: string };
  const days = selectFrom<Row>(
    folder,
    TEAM_STORES,
    'SELECT member_user_id AS member, local_date AS day FROM team_days',
  );
  const shared = selectFrom<Row>(
    folder,
    TEAM_STORES,
    `SELECT member_user_id AS member, start_ms AS startMs FROM packed_days JOIN ${BLOCKS_OF_DAY}
     UNION ALL SELECT member_user_id, start_ms FROM team_blocks`,
  );
  const settled = selectFrom<Row>(
    folder,
    TIMELINES,
    `SELECT user_id AS member, local_date AS day, round(unixepoch(occurred_at, 'subsec') * 1000) AS startMs, title
     FROM task_events WHERE settled = 1`,
  );
  const lastMs = Math.max(...settled.map(({ startMs }) => startMs));
  return settled.flatMap(({ member, day, startMs, title }) => {
    // The last rows are still on their way when the recording ends.
    if (startMs > lastMs - ON_THE_WAY_MS) return [];
    if (!days.some((each) => each.member === member && each.day === day)) return [];
    const times = shared.filter((each) => each.member === member && each.startMs === startMs).length;
    return times === 1
      ? []
      : `${times} times in the owner's store: ${new Date(startMs).toISOString()} ${title}`;
  });
}

/** The settled rows that were never judged, or whose links are not those that their session's judgment calls for. */
export function misplacedLinks(folder: string): string[] {
  const sql = `SELECT occurred_at || ' ' || title AS name FROM task_events AS row
    LEFT JOIN work_item_judgments AS judged ON group_key = session_id
    WHERE settled = 1 AND session_id IS NOT NULL AND EXISTS (SELECT 1 FROM work_item_judgments)
      AND unixepoch(occurred_at) * 1000 < (SELECT max(judged_at) FROM work_item_judgments) - ${ONE_DAY_MS}
      AND (judged_at IS NULL AND active_seconds >= ${LINK_MIN_GROUP_ACTIVE_SEC} OR judged.item_ref IS NOT (
        SELECT group_concat(item_ref) FROM work_item_links WHERE block_id = row.id))`;
  return selectFrom<Fact>(folder, OWN_TIMELINE, sql).map(({ name }) => `link not as judged: ${name}`);
}
