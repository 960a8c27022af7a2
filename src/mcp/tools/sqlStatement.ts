import { messageOf, trimmedTextOf } from '@workmosaic/shared';
import type { SqliteDatabase } from '../../storage/index.ts';
import { refusal, type ToolArguments } from './toolReply.ts';

export const QUERY_ROW_CAP = 500;
const QUERY_BYTE_CAP = 256 * 1024;

/** Literals, quoted names and comments. One that isn't closed reaches to the end of the text. */
const NOISE_RE = /'[^']*'?|"[^"]*"?|`[^`]*`?|\[[^\]]*\]?|--[^\n]*\n?|\/\*.*?(?:\*\/|$)/gs;

/** The result only serves to check the statement's structure, and is never run. */
const stripSqlNoise = (sql: string) => sql.replace(NOISE_RE, ' ');

export function sqlOf(args: ToolArguments): string {
  const sql = trimmedTextOf(args.sql);
  if (sql === '') throw refusal('sql is required.');
  return sql;
}

/** Runs a client's statement. The database that `open` returns must hold nothing that the client may not read. */
export function runStatement(sql: string, open: () => SqliteDatabase, hiddenKeys: readonly string[]): string {
  const structure = stripSqlNoise(sql);
  if (!/^\s*(?:select|with)\b/i.test(structure)) {
    throw refusal('Only read-only queries are allowed: the statement must start with SELECT or WITH.');
  }
  if (/;\s*\S/.test(structure))
    throw refusal('One statement per call: remove everything after the first ";".');
  try {
    const db = open();
    db.pragma('query_only = ON');
    return rowsText(db, sql, hiddenKeys);
  } catch (error) {
    throw refusal(`SQL error: ${messageOf(error)}`);
  }
}

function rowsText(db: SqliteDatabase, sql: string, hiddenKeys: readonly string[]): string {
  const statement = db.prepare<[], unknown[]>(sql);
  if (!statement.readonly) throw new Error('attempt to write a readonly database');
  // A map keeps the order of the columns, where an object would put a column named "1" first.
  const positions = new Map(statement.columns().map(({ name }, at) => [name, at]));
  const shown = [...positions].filter(([name]) => !hiddenKeys.includes(name));
  const lines: string[] = [];
  const truncatedAt = (cap: string) =>
    [`${lines.length}+ rows (truncated at the ${cap} cap)`, ...lines].join('\n');
  let bytes = 0;
  for (const row of statement.raw().iterate()) {
    if (lines.length === QUERY_ROW_CAP) return truncatedAt(`${QUERY_ROW_CAP}-row`);
    const line = `{${shown.map(([name, at]) => `${JSON.stringify(name)}:${JSON.stringify(row[at])}`).join(',')}}`;
    bytes += Buffer.byteLength(line);
    if (bytes > QUERY_BYTE_CAP) return truncatedAt(`${QUERY_BYTE_CAP / 1024} KB`);
    bytes++;
    lines.push(line);
  }
  return [`${lines.length} rows`, ...lines].join('\n');
}
