/**
 * How members' days lie in a team's store. The last ones lie in `team_blocks` alone, where an earlier version looks for
 * them too, if the person goes back to it. Older ones are packed: what is counted and drawn first has a row for each
 * block; the texts, which are ten times as long and much alike, are compressed for a whole day, its activity apart from
 * the rest.
 */
import { deflateRawSync, inflateRawSync } from 'node:zlib';
import type { DayRange } from '@workmosaic/shared';
import type { TeamBlockRow } from '../../bridge/channels/teams.ts';
import type { SqliteDatabase, SqliteStatement } from '../../storage/index.ts';
import { byText } from '../../utils/byText.ts';
import { parseBlock, type StoredBlock } from './adaptTeamRow.ts';

/** A block's `number` is its day's number times this, plus its place in the day: no day can have more blocks. */
const PLACES = 65_536;

export const PACKED_TABLES = `
  CREATE TABLE IF NOT EXISTS packed_days (
    day INTEGER PRIMARY KEY, team_id TEXT NOT NULL, member_user_id TEXT NOT NULL, local_date TEXT NOT NULL,
    member_name TEXT NOT NULL, tz TEXT, staged_at TEXT NOT NULL, texts BLOB NOT NULL, activity BLOB NOT NULL,
    UNIQUE (member_user_id, local_date)
  );
  CREATE TABLE IF NOT EXISTS packed_blocks (
    number INTEGER PRIMARY KEY, title TEXT NOT NULL, start_ms INTEGER NOT NULL, end_ms INTEGER NOT NULL,
    active_minutes INTEGER NOT NULL, active_seconds INTEGER, item_ref TEXT, item_key TEXT, item_url TEXT
  );`;

/** Joins each day with its blocks. */
export const BLOCKS_OF_DAY = `packed_blocks ON number BETWEEN day * ${PLACES} AND day * ${PLACES} + ${PLACES - 1}`;

export const PACK_STATEMENTS = {
  findDay: 'SELECT day FROM packed_days WHERE member_user_id = ? AND local_date = ?',
  deleteDay: 'DELETE FROM packed_days WHERE day = ?',
  deleteDayBlocks: `DELETE FROM packed_blocks
    WHERE number BETWEEN @day * ${PLACES} AND @day * ${PLACES} + ${PLACES - 1}`,
  insertDay: 'INSERT INTO packed_days VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)',
  insertDayBlock: `INSERT INTO packed_blocks VALUES (? * ${PLACES} + ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
} as const;

type TextsOfBlock = [id: string, description: string | null, surfaces: string[] | null];

const pack = (list: readonly unknown[]): Buffer => deflateRawSync(JSON.stringify(list));
const unpackText = (packed: Uint8Array): string => inflateRawSync(packed).toString();

/** In the order of the blocks' places. */
export const packTexts = (blocks: readonly Pick<TeamBlockRow, 'id' | 'description' | 'surfaces'>[]): Buffer =>
  pack(blocks.map(({ id, description, surfaces }): TextsOfBlock => [id, description, surfaces]));

export const packActivity = (blocks: readonly Pick<TeamBlockRow, 'activity'>[]): Buffer =>
  pack(blocks.map(({ activity }) => activity));

/** What all blocks of a member's day have in common. */
export type DayFields = Pick<
  TeamBlockRow,
  'team_id' | 'member_user_id' | 'local_date' | 'member_name' | 'tz' | 'staged_at'
>;

type PackedDay = DayFields & { day: number; texts: Buffer; activity: Buffer };

type PackedBlock = Omit<TeamBlockRow, keyof PackedDay | 'id' | 'description' | 'surfaces'> & {
  number: number;
};

const PACKED_DAY = 'SELECT * FROM packed_days WHERE member_user_id = ? AND local_date = ?';
const PACKED_BLOCKS = `SELECT packed_blocks.* FROM packed_days JOIN ${BLOCKS_OF_DAY} WHERE day = ? ORDER BY number`;
export const LOOSE_DAY =
  'SELECT * FROM team_blocks WHERE member_user_id = ? AND local_date = ? ORDER BY start_ms';

/** Steps from member to member along the key, so that it costs the same after years as on the first day. */
const newestDaysOf = (table: string) => `
  WITH RECURSIVE members (id) AS (
    SELECT min(member_user_id) FROM ${table} WHERE member_user_id >= ?
    UNION ALL
    SELECT (SELECT min(member_user_id) FROM ${table} WHERE member_user_id > members.id) FROM members
    WHERE members.id IS NOT NULL
  )
  SELECT members.id AS member_user_id, (
    SELECT max(local_date) FROM ${table} WHERE member_user_id = members.id
  ) AS local_date FROM members
  WHERE members.id IS NOT NULL`;

export const hasPackedDays = (db: SqliteDatabase): boolean =>
  db.prepare("SELECT 1 FROM sqlite_schema WHERE name = 'packed_days'").get() !== undefined;

/**
 * Defines the SQL functions `description_of`, `surfaces_of` and `activity_of` on a connection: they answer what is
 * packed of a block, by its number. `packs` is another connection to the same file, for the first one is busy while its
 * statement runs.
 */
export function defineBlockTexts(db: SqliteDatabase, packs: SqliteDatabase): void {
  const listOf = (column: 'texts' | 'activity') => {
    const select = packs
      .prepare<[number], Uint8Array>(`SELECT ${column} FROM packed_days WHERE day = ?`)
      .pluck();
    let last = { day: -1, list: [] as unknown[] };
    return (number: number) => {
      const day = Math.floor(number / PLACES);
      if (day !== last.day) {
        const packed = select.get(day);
        last = { day, list: packed ? JSON.parse(unpackText(packed)) : [] };
      }
      return last.list[number % PLACES];
    };
  };
  const [texts, activity] = [listOf('texts'), listOf('activity')];
  const define = (name: string, read: (number: number) => unknown) =>
    db.function(name, { deterministic: true }, (number) => {
      const value = read(number as number) ?? null;
      return typeof value === 'object' && value !== null ? JSON.stringify(value) : value;
    });
  define('description_of', (number) => (texts(number) as TextsOfBlock | undefined)?.[1]);
  define('surfaces_of', (number) => (texts(number) as TextsOfBlock | undefined)?.[2]);
  define('activity_of', activity);
}

export interface DayScope extends Partial<DayRange> {
  /** Without one, everybody's days. */
  memberId?: string;
}

export interface DayOfMember {
  member_user_id: string;
  local_date: string;
}

export type StoredDays = ReturnType<typeof storedDays>;

/** Reads the days of a team's store, in whichever form they lie there. */
export function storedDays(db: SqliteDatabase) {
  const isPacked = hasPackedDays(db);
  const tables = isPacked ? ['packed_days', 'team_blocks'] : ['team_blocks'];
  const daysIn = (condition: string) =>
    `${tables
      .map(
        (table) => `SELECT DISTINCT member_user_id, local_date FROM ${table}
          WHERE ${condition} AND local_date BETWEEN @fromDate AND @toDate`,
      )
      .join(' UNION ')} ORDER BY local_date, member_user_id`;

  /** Each statement is prepared at its first use: a page asks for a big team's days in hundreds of parts. */
  const statements = new Map<string, SqliteStatement>();
  function all<Row>(sql: string, ...values: unknown[]): Row[] {
    const statement = statements.get(sql) ?? db.prepare(sql);
    statements.set(sql, statement);
    return statement.all(...values) as Row[];
  }
  const packedDay = ({ member_user_id, local_date }: DayOfMember): PackedDay | undefined =>
    isPacked ? all<PackedDay>(PACKED_DAY, member_user_id, local_date)[0] : undefined;

  function read(day: DayOfMember): TeamBlockRow[] {
    const found = packedDay(day);
    if (!found) return all<StoredBlock>(LOOSE_DAY, day.member_user_id, day.local_date).map(parseBlock);
    const textsOf = JSON.parse(unpackText(found.texts)) as TextsOfBlock[];
    const activityOf = JSON.parse(unpackText(found.activity)) as TeamBlockRow['activity'][];
    return all<PackedBlock>(PACKED_BLOCKS, found.day).map((block) => {
      const place = block.number % PLACES;
      const [id, description, surfaces] = textsOf[place];
      // Field by field, since objects that are spread into one another take ten times as long.
      return {
        team_id: found.team_id,
        member_user_id: found.member_user_id,
        local_date: found.local_date,
        id,
        member_name: found.member_name,
        tz: found.tz,
        title: block.title,
        start_ms: block.start_ms,
        end_ms: block.end_ms,
        active_minutes: block.active_minutes,
        active_seconds: block.active_seconds,
        description,
        surfaces,
        activity: activityOf[place],
        staged_at: found.staged_at,
        item_ref: block.item_ref,
        item_key: block.item_key,
        item_url: block.item_url,
      };
    });
  }

  /** Oldest first. */
  const list = ({ memberId = '', fromDate = '', toDate = '9999' }: DayScope): DayOfMember[] =>
    all(daysIn(memberId ? 'member_user_id = @memberId' : "@memberId = ''"), { memberId, fromDate, toDate });

  return {
    list,
    /** A day's blocks by start. */
    read,

    /** The blocks of each day, oldest first. None is empty, even if a damaged store has lost some. */
    *each(scope: DayScope): Generator<TeamBlockRow[]> {
      for (const day of list(scope)) {
        const blocks = read(day);
        if (blocks.length > 0) yield blocks;
      }
    },

    /** By member, the newest day with blocks; in the order of the members' ids. */
    newest(fromMember = ''): Map<string, string> {
      const found = tables
        .flatMap((table) => all<DayOfMember>(newestDaysOf(table), fromMember))
        // The later date of a member comes last, and replaces the other.
        .sort((a, b) => byText(a.member_user_id, b.member_user_id) || byText(a.local_date, b.local_date));
      return new Map(found.map((day) => [day.member_user_id, day.local_date]));
    },

    /** Whether one of some texts in lower case is in what is packed of a day. A day that isn't packed has none. */
    packsMention(day: DayOfMember, texts: readonly string[]): boolean {
      const found = packedDay(day);
      return [found?.texts, found?.activity].some((packed) => {
        const whole = packed ? unpackText(packed).toLowerCase() : '';
        return texts.some((text) => whole.includes(text));
      });
    },
  };
}
