import Database from 'better-sqlite3';
import type { Request } from 'express';
import { z } from 'zod';
import { type Body, type Caller, checked, Refusal, type TableRules } from './backend.ts';
import { type Condition, columnsOf, filtersOf, orderOf } from './tableQuery.ts';

export interface TableAnswer {
  status: number;
  rows: Body[] | null;
  range?: string;
}

const Row = z.record(z.string(), z.unknown()).refine((row) => Object.keys(row).length > 0, 'names no column');
const Window = z.object({
  limit: z.coerce.number().int().default(-1),
  offset: z.coerce.number().int().default(0),
});

/** The hosted database's error codes for SQLite's conflicts. Every other refused change is due to a wrong value. */
const CONFLICTS: Record<string, string> = {
  SQLITE_CONSTRAINT_PRIMARYKEY: '23505',
  SQLITE_CONSTRAINT_UNIQUE: '23505',
  SQLITE_CONSTRAINT_FOREIGNKEY: '23503',
};

/** Answers the data client's requests for one table. People reach only their own rows, and read public ones. */
export function serveTable(db: Database.Database, name: string, rules: TableRules) {
  const columns = new Set(
    (db.pragma(`table_info("${name}")`) as { name: string }[]).map((column) => column.name),
  );
  if (columns.size === 0) throw new Error(`Create the table ${name} before serving it`);

  const column = (key: string): string => {
    if (columns.has(key)) return `"${key}"`;
    throw new Refusal(400, { code: '42703', message: `column ${name}.${key} does not exist` });
  };

  const toSql = (key: string, value: unknown): unknown => {
    if (value === undefined || value === null) return null;
    if (rules.json?.includes(key) || typeof value === 'object') return JSON.stringify(value);
    return typeof value === 'boolean' ? Number(value) : value;
  };

  const fromSql = (row: Body): Body => {
    for (const key of rules.json ?? []) if (typeof row[key] === 'string') row[key] = JSON.parse(row[key]);
    for (const key of rules.booleans ?? []) if (typeof row[key] === 'number') row[key] = row[key] !== 0;
    return row;
  };

  /** The rows that a request may reach: the person's own, and if it only reads, the public ones too. */
  const reachable = (request: Request, caller: Caller | null): Condition => {
    const allowed: Condition[] = [];
    if (rules.owner && caller) allowed.push({ sql: `${column(rules.owner)} = ?`, values: [caller.id] });
    if (rules.publicRows && request.method === 'GET')
      allowed.push({ sql: `(${rules.publicRows})`, values: [] });
    return {
      sql: allowed.length > 0 ? `(${allowed.map(({ sql }) => sql).join(' OR ')})` : '0',
      values: allowed.flatMap(({ values }) => values),
    };
  };

  const where = (request: Request, caller: Caller | null): Condition => {
    const conditions = [reachable(request, caller), ...filtersOf(queryOf(request), column)];
    return {
      sql: conditions.map(({ sql }) => sql).join(' AND '),
      values: conditions.flatMap(({ values }) => values),
    };
  };

  const read = (request: Request, caller: Caller | null): TableAnswer => {
    const query = queryOf(request);
    const { sql, values } = where(request, caller);
    const { limit, offset } = checked(Window, Object.fromEntries(query));
    const rows = db
      .prepare(
        `SELECT ${columnsOf(query, column)} FROM "${name}" WHERE ${sql} ${orderOf(query, column)} LIMIT ? OFFSET ?`,
      )
      .all(...values, limit, offset) as Body[];
    const total = prefers(request, 'count=exact')
      ? db
          .prepare(`SELECT count(*) FROM "${name}" WHERE ${sql}`)
          .pluck()
          .get(...values)
      : '*';
    const range = rows.length > 0 ? `${offset}-${offset + rows.length - 1}/${total}` : `*/${total}`;
    return { status: 200, rows: rows.map(fromSql), range };
  };

  /** What an insert does if the row exists already. Another person's row is never changed. */
  const onConflict = (request: Request, keys: string[]): string => {
    if (prefers(request, 'resolution=ignore-duplicates')) return 'ON CONFLICT DO NOTHING';
    if (!prefers(request, 'resolution=merge-duplicates')) return '';
    const named = (queryOf(request).get('on_conflict') ?? '').split(',').filter(Boolean).map(column);
    const target = named.length > 0 ? `(${named.join(',')})` : '';
    const changes = keys.map((key) => `${column(key)} = excluded.${column(key)}`).join(', ');
    const owner = rules.owner && column(rules.owner);
    const ifOwn = owner ? `WHERE "${name}".${owner} = excluded.${owner}` : '';
    return `ON CONFLICT ${target} DO UPDATE SET ${changes} ${ifOwn}`;
  };

  const insertRow = (request: Request, caller: Caller, given: Body): Body | undefined => {
    refuseForOthers(given, caller);
    const row = rules.owner ? { ...given, [rules.owner]: caller.id } : given;
    const keys = Object.keys(row);
    return db
      .prepare(
        `INSERT INTO "${name}" (${keys.map(column).join(', ')}) VALUES (${keys.map(() => '?').join(', ')})
         ${onConflict(request, keys)} RETURNING ${columnsOf(queryOf(request), column)}`,
      )
      .get(...keys.map((key) => toSql(key, row[key]))) as Body | undefined;
  };

  const insert = (request: Request, caller: Caller): TableAnswer => {
    const given = checked(z.array(Row), [request.body].flat());
    const rows = db.transaction(() => given.map((row) => insertRow(request, caller, row)))();
    const inserted = rows.filter((row) => row !== undefined);
    return { status: 201, rows: returned(request, inserted) };
  };

  const update = (request: Request, caller: Caller): TableAnswer => {
    const changes = checked(Row, request.body);
    refuseForOthers(changes, caller);
    const keys = Object.keys(changes);
    const { sql, values } = where(request, caller);
    const rows = db
      .prepare(
        `UPDATE "${name}" SET ${keys.map((key) => `${column(key)} = ?`).join(', ')}
         WHERE ${sql} RETURNING ${columnsOf(queryOf(request), column)}`,
      )
      .all(...keys.map((key) => toSql(key, changes[key])), ...values) as Body[];
    return { status: 200, rows: returned(request, rows) };
  };

  const remove = (request: Request, caller: Caller): TableAnswer => {
    const { sql, values } = where(request, caller);
    const rows = db
      .prepare(`DELETE FROM "${name}" WHERE ${sql} RETURNING ${columnsOf(queryOf(request), column)}`)
      .all(...values) as Body[];
    return { status: 200, rows: returned(request, rows) };
  };

  const refuseForOthers = (row: Body, caller: Caller): void => {
    const owner = rules.owner && row[rules.owner];
    if (owner !== undefined && owner !== caller.id) throw notYours(name);
  };

  const returned = (request: Request, rows: Body[]): Body[] | null =>
    prefers(request, 'return=representation') ? rows.map(fromSql) : null;

  const changes = {
    POST: { right: 'insert', carryOut: insert },
    PATCH: { right: 'update', carryOut: update },
    DELETE: { right: 'delete', carryOut: remove },
  } as const;

  return (request: Request, caller: Caller | null): TableAnswer => {
    if (request.method === 'GET' || request.method === 'HEAD') return read(request, caller);
    const change = changes[request.method as keyof typeof changes];
    if (!change || (rules.allow && !rules.allow.includes(change.right))) throw notYours(name);
    if (!caller) throw new Refusal(401, { message: 'JWT required' });
    try {
      return change.carryOut(request, caller);
    } catch (error) {
      throw asRefusal(error);
    }
  };
}

/** The statement is made from the request, so if SQLite refuses it or its values, the request is at fault. */
function asRefusal(error: unknown): unknown {
  if (!(error instanceof Database.SqliteError) || !/^SQLITE_(CONSTRAINT|MISMATCH|ERROR)/.test(error.code))
    return error;
  const conflict = CONFLICTS[error.code];
  return new Refusal(conflict ? 409 : 400, { code: conflict ?? '22023', message: error.message });
}

function queryOf(request: Request): URLSearchParams {
  return new URL(request.originalUrl, 'http://local').searchParams;
}

/** Whether the data client asked for an option, which it does in the header `Prefer`. */
function prefers(request: Request, option: string): boolean {
  return String(request.headers.prefer ?? '').includes(option);
}

function notYours(table: string): Refusal {
  return new Refusal(403, {
    code: '42501',
    message: `new row violates row-level security policy for table "${table}"`,
  });
}
