import { RUN_FIELDS as RUNS_SIGNATURE_FIELDS } from '../../bridge/storeRows.ts';
import { rowsOfDays, type TaskRow } from './taskRow.ts';

export { RUNS_SIGNATURE_FIELDS };

const FIELD_SEPARATOR = '\u0001';
const SURFACE_SEPARATOR = '\u0003';

type Fields = readonly (keyof TaskRow)[];

function textOfRow(row: TaskRow, fields: Fields): string {
  const values = fields.map((field) => {
    const value = row[field];
    return Array.isArray(value) ? value.join(SURFACE_SEPARATOR) : (value ?? '');
  });
  return values.join(FIELD_SEPARATOR);
}

/** Two independent hashes of 32 bits. */
function hashesOf(text: string): [number, number] {
  let [a, b] = [0x811c9dc5, 0x9e3779b9];
  for (let index = 0; index < text.length; index++) {
    const code = text.charCodeAt(index);
    a = Math.imul(a ^ code, 0x01000193);
    b = Math.imul(b ^ code, 0x5bd1e995);
    b ^= b >>> 15;
  }
  return [a >>> 0, b >>> 0];
}

/** The hashes of each row, by the fields that they cover. A row is never changed in place, so it is hashed once. */
const hashedByFields = new Map<Fields, WeakMap<TaskRow, [number, number]>>();

export const areSameRows = (a: readonly TaskRow[], b: readonly TaskRow[]): boolean =>
  a.length === b.length && a.every((row, index) => row === b[index]);

/** Changes whenever one of the rows changes in one of the fields, whatever their order. */
export function rowsSignature(rows: readonly TaskRow[], fields: Fields): string {
  const hashed = hashedByFields.get(fields) ?? new WeakMap<TaskRow, [number, number]>();
  hashedByFields.set(fields, hashed);
  let [sumA, sumB] = [0, 0];
  for (const row of rows) {
    if (!hashed.has(row)) hashed.set(row, hashesOf(textOfRow(row, fields)));
    const [a, b] = hashed.get(row)!;
    sumA += a;
    sumB += b;
  }
  return `${rows.length}|${sumA}|${sumB}`;
}

/** Changes whenever a stored row of the day changes in a way that could change its runs. */
export function runsDaySignature(rows: readonly TaskRow[], dayKey: string): string {
  return rowsSignature(
    rowsOfDays(rows, [dayKey]).filter((row) => row.local_date === dayKey && !row.is_live),
    RUNS_SIGNATURE_FIELDS,
  );
}

export function runsRangeSignature(rows: readonly TaskRow[], dayKeys: readonly string[]): string {
  const shown = rowsOfDays(rows, dayKeys);
  return dayKeys.map((key) => runsDaySignature(shown, key)).join(';');
}
