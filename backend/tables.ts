import type Database from 'better-sqlite3';
import type { Request } from 'express';
import { type Body, type Caller, Refusal, type TableRules } from './backend.ts';

/**
 * The part of the hosted service's table language that the data client speaks: choosing columns, comparing,
 * ordering and cutting. Column names are taken only from the table itself and values are always bound.
 */

const COMPARE: Record<string, string> = {
  eq: '=',
  neq: '<>',
  gt: '>',
  gte: '>=',
  lt: '<',
  lte: '<=',
  like: 'LIKE',
  ilike: 'LIKE',
};
const NOT_A_FILTER = new Set(['select', 'order', 'limit', 'offset', 'on_conflict', 'columns']);

interface Condition {
  sql: string;
  values: unknown[];
}

export interface TableAnswer {
  status: number;
  rows: Body[] | null;
  range?: string;
}

export function serveTable(db: Database.Database, name: string, rules: TableRules) {
  const columns = new Set(
    (db.pragma(`table_info("${name}")`) as { name: string }[]).map((column) => column.name),
  );
  if (columns.size === 0) throw new Error(`Create the table ${name} before serving it`);

  const column = (text: string): string => {
    if (!columns.has(text)) {
      throw new Refusal(400, { code: '42703', message: `column ${name}.${text} does not exist` });
    }
    return `"${text}"`;
  };

  const toSql = (key: string, value: unknown): unknown => {
    if (value === undefined || value === null) return null;
    if (rules.json?.includes(key)) return JSON.stringify(value);
    return typeof value === 'boolean'
      ? Number(value)
      : typeof value === 'object'
        ? JSON.stringify(value)
        : value;
  };

  const fromSql = (row: Body): Body => {
    for (const key of rules.json ?? []) if (typeof row[key] === 'string') row[key] = JSON.parse(row[key]);
    for (const key of rules.booleans ?? []) if (typeof row[key] === 'number') row[key] = row[key] !== 0;
    return row;
  };

  const text = (value: string): unknown => (value === 'true' ? 1 : value === 'false' ? 0 : value);

  const filter = (key: string, condition: string): Condition => {
    const negated = condition.startsWith('not.');
    const [operator, ...rest] = (negated ? condition.slice(4) : condition).split('.');
    const operand = rest.join('.');
    const compared = ((): Condition => {
      if (operator === 'is') {
        if (!/^(null|true|false)$/i.test(operand)) throw new Refusal(400, { message: `is.${operand}?` });
        const value = { null: 'NULL', true: '1', false: '0' }[operand.toLowerCase()];
        return { sql: `${column(key)} IS ${value}`, values: [] };
      }
      if (operator === 'in') {
        const values = [...operand.slice(1, -1).matchAll(/"((?:[^"\\]|\\.)*)"|([^,]+)/g)].map(
          ([, quoted, plain]) => text(quoted?.replace(/\\(.)/g, '$1') ?? plain),
        );
        return { sql: `${column(key)} IN (${values.map(() => '?').join(',')})`, values };
      }
      if (!(operator in COMPARE)) throw new Refusal(400, { message: `unknown operator ${operator}` });
      const value = operator.endsWith('like') ? operand.replaceAll('*', '%') : text(operand);
      return { sql: `${column(key)} ${COMPARE[operator]} ?`, values: [value] };
    })();
    return negated ? { ...compared, sql: `NOT (${compared.sql})` } : compared;
  };

  /** Which rows the request means, cut down to those that its person may reach. */
  const where = (request: Request, caller: Caller | null): Condition => {
    const conditions: Condition[] = [];
    const allowed = [
      ...(rules.owner && caller ? [{ sql: `${column(rules.owner)} = ?`, values: [caller.id] }] : []),
      ...(rules.publicRows && request.method === 'GET' ? [{ sql: `(${rules.publicRows})`, values: [] }] : []),
    ];
    conditions.push({
      sql: allowed.length > 0 ? `(${allowed.map(({ sql }) => sql).join(' OR ')})` : '0',
      values: allowed.flatMap(({ values }) => values),
    });
    for (const [key, value] of queryOf(request))
      if (!NOT_A_FILTER.has(key)) conditions.push(filter(key, value));
    return {
      sql: conditions.map(({ sql }) => sql).join(' AND '),
      values: conditions.flatMap(({ values }) => values),
    };
  };

  const chosen = (request: Request): string => {
    const select = queryOf(request).get('select') ?? '*';
    return select
      .split(',')
      .map((part) => (part.trim() === '*' ? '*' : column(part.trim())))
      .join(', ');
  };

  const read = (request: Request, caller: Caller | null): TableAnswer => {
    const query = queryOf(request);
    const condition = where(request, caller);
    const order = query
      .getAll('order')
      .flatMap((part) => part.split(','))
      .map((part) => {
        const [key, ...how] = part.split('.');
        const nulls = how.includes('nullsfirst')
          ? ' NULLS FIRST'
          : how.includes('nullslast')
            ? ' NULLS LAST'
            : '';
        return `${column(key)} ${how.includes('desc') ? 'DESC' : 'ASC'}${nulls}`;
      });
    const limit = Number(query.get('limit') ?? -1);
    const offset = Number(query.get('offset') ?? 0);
    const rows = db
      .prepare(
        `SELECT ${chosen(request)} FROM "${name}" WHERE ${condition.sql}
         ${order.length > 0 ? `ORDER BY ${order.join(', ')}` : ''} LIMIT ? OFFSET ?`,
      )
      .all(...condition.values, limit, offset) as Body[];
    const counted = String(request.headers.prefer ?? '').includes('count=exact');
    const total = counted
      ? (
          db
            .prepare(`SELECT count(*) AS n FROM "${name}" WHERE ${condition.sql}`)
            .get(...condition.values) as {
            n: number;
          }
        ).n
      : '*';
    const range = rows.length > 0 ? `${offset}-${offset + rows.length - 1}/${total}` : `*/${total}`;
    return { status: 200, rows: rows.map(fromSql), range };
  };

  const insert = (request: Request, caller: Caller): TableAnswer => {
    const given: Body[] = Array.isArray(request.body) ? request.body : [request.body];
    const prefer = String(request.headers.prefer ?? '');
    const conflict = (queryOf(request).get('on_conflict') ?? '').split(',').filter(Boolean).map(column);
    const rows = db.transaction(() =>
      given.map((row) => {
        if (rules.owner && row[rules.owner] !== undefined && row[rules.owner] !== caller.id)
          throw notYours(name);
        const full: Body = rules.owner ? { ...row, [rules.owner]: caller.id } : row;
        const keys = Object.keys(full);
        const set = keys.map((key) => `${column(key)} = excluded.${column(key)}`).join(', ');
        const mine = rules.owner
          ? ` WHERE "${name}".${column(rules.owner)} = excluded.${column(rules.owner)}`
          : '';
        const onConflict = prefer.includes('resolution=merge-duplicates')
          ? `ON CONFLICT ${conflict.length > 0 ? `(${conflict.join(',')})` : ''} DO UPDATE SET ${set}${mine}`
          : prefer.includes('resolution=ignore-duplicates')
            ? 'ON CONFLICT DO NOTHING'
            : '';
        return db
          .prepare(
            `INSERT INTO "${name}" (${keys.map(column).join(', ')}) VALUES (${keys.map(() => '?').join(', ')})
             ${onConflict} RETURNING ${chosen(request)}`,
          )
          .get(...keys.map((key) => toSql(key, full[key]))) as Body | undefined;
      }),
    )();
    return {
      status: 201,
      rows: returned(
        request,
        rows.filter((row) => row !== undefined),
      ),
    };
  };

  const update = (request: Request, caller: Caller): TableAnswer => {
    const changes = request.body as Body;
    if (rules.owner && changes[rules.owner] !== undefined && changes[rules.owner] !== caller.id) {
      throw notYours(name);
    }
    const keys = Object.keys(changes);
    const condition = where(request, caller);
    const rows = db
      .prepare(
        `UPDATE "${name}" SET ${keys.map((key) => `${column(key)} = ?`).join(', ')}
         WHERE ${condition.sql} RETURNING ${chosen(request)}`,
      )
      .all(...keys.map((key) => toSql(key, changes[key])), ...condition.values) as Body[];
    return { status: 200, rows: returned(request, rows) };
  };

  const remove = (request: Request, caller: Caller): TableAnswer => {
    const condition = where(request, caller);
    const rows = db
      .prepare(`DELETE FROM "${name}" WHERE ${condition.sql} RETURNING ${chosen(request)}`)
      .all(...condition.values) as Body[];
    return { status: 200, rows: returned(request, rows) };
  };

  const returned = (request: Request, rows: Body[]): Body[] | null =>
    String(request.headers.prefer ?? '').includes('return=representation') ? rows.map(fromSql) : null;

  return (request: Request, caller: Caller | null): TableAnswer => {
    if (request.method === 'GET' || request.method === 'HEAD') return read(request, caller);
    const change = { POST: 'insert', PATCH: 'update', DELETE: 'delete' }[request.method] as
      | 'insert'
      | 'update'
      | 'delete'
      | undefined;
    if (!change || !(rules.allow ?? ['insert', 'update', 'delete']).includes(change)) throw notYours(name);
    if (!caller) throw new Refusal(401, { message: 'JWT required' });
    return { insert, update, delete: remove }[change](request, caller);
  };
}

function queryOf(request: Request): URLSearchParams {
  return new URL(request.originalUrl, 'http://local').searchParams;
}

function notYours(table: string): Refusal {
  return new Refusal(403, {
    code: '42501',
    message: `new row violates row-level security policy for table "${table}"`,
  });
}
