import { Refusal } from './backend.ts';

/**
 * The part of the hosted service's table language that the data client speaks: choosing columns, comparing,
 * ordering and limiting. Column names are taken only from the table itself and values are always bound.
 */

export interface Condition {
  sql: string;
  values: unknown[];
}

/** Quotes the name of one of the table's columns, and refuses any other. */
export type ColumnOf = (name: string) => string;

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
const IS = new Map(Object.entries({ null: 'NULL', true: '1', false: '0' }));
const NULLS: Record<string, string> = { nullsfirst: ' NULLS FIRST', nullslast: ' NULLS LAST' };
const NOT_A_FILTER = new Set(['select', 'order', 'limit', 'offset', 'on_conflict', 'columns']);

/** Every condition that the address names, such as `size=gte.3`. */
export function filtersOf(query: URLSearchParams, column: ColumnOf): Condition[] {
  return [...query]
    .filter(([key]) => !NOT_A_FILTER.has(key))
    .map(([key, condition]) => {
      const isNegated = condition.startsWith('not.');
      const compared = compare(column(key), isNegated ? condition.slice('not.'.length) : condition);
      return isNegated ? { ...compared, sql: `NOT (${compared.sql})` } : compared;
    });
}

function compare(column: string, condition: string): Condition {
  const [operator, ...rest] = condition.split('.');
  const operand = rest.join('.');
  if (operator === 'is') {
    const value = IS.get(operand.toLowerCase());
    if (value === undefined) throw new Refusal(400, { message: `is.${operand}?` });
    return { sql: `${column} IS ${value}`, values: [] };
  }
  if (operator === 'in') {
    const values = valuesOfList(operand);
    return { sql: `${column} IN (${values.map(() => '?').join(',')})`, values };
  }
  if (!Object.hasOwn(COMPARE, operator)) throw new Refusal(400, { message: `unknown operator ${operator}` });
  const value = operator.endsWith('like') ? operand.replaceAll('*', '%') : toBound(operand);
  return { sql: `${column} ${COMPARE[operator]} ?`, values: [value] };
}

/** Reads a list such as `(a,"b, c")`, where values with a comma are quoted. */
function valuesOfList(operand: string): unknown[] {
  const items = operand.slice(1, -1).matchAll(/"((?:[^"\\]|\\.)*)"|([^,]+)/g);
  return [...items].map(([, quoted, plain]) => toBound(quoted?.replace(/\\(.)/g, '$1') ?? plain));
}

/** SQLite keeps true and false as 1 and 0. */
function toBound(text: string): unknown {
  if (text === 'true') return 1;
  return text === 'false' ? 0 : text;
}

export function columnsOf(query: URLSearchParams, column: ColumnOf): string {
  const names = (query.get('select') ?? '*').split(',').map((name) => name.trim());
  return names.map((name) => (name === '*' ? '*' : column(name))).join(', ');
}

/** The whole ORDER BY, or nothing. */
export function orderOf(query: URLSearchParams, column: ColumnOf): string {
  const terms = query.getAll('order').flatMap((part) => part.split(','));
  if (terms.length === 0) return '';
  const sorted = terms.map((term) => {
    const [key, ...how] = term.split('.');
    const nulls = NULLS[how.find((word) => Object.hasOwn(NULLS, word)) ?? ''] ?? '';
    return `${column(key)} ${how.includes('desc') ? 'DESC' : 'ASC'}${nulls}`;
  });
  return `ORDER BY ${sorted.join(', ')}`;
}
