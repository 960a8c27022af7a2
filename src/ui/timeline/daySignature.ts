import { RUN_FIELDS as RUNS_SIGNATURE_FIELDS } from '../../bridge/storeRows.ts';
import { rowsOfDays, type TaskRow } from './taskRow.ts';

export { RUNS_SIGNATURE_FIELDS };

const FIELD_SEPARATOR = '\u0001';
const ROW_SEPARATOR = '\u0002';
const SURFACE_SEPARATOR = '\u0003';

type Fields = readonly (keyof TaskRow)[];

function textOfRow(row: TaskRow, fields: Fields): string {
  const values = fields.map((field) => {
    const value = row[field];
    return Array.isArray(value) ? value.join(SURFACE_SEPARATOR) : (value ?? '');
  });
  return values.join(FIELD_SEPARATOR);
}

interface Signed {
  rows: readonly TaskRow[];
  signature: string;
}

/**
 * A row never changes, another takes its place: so a day that still has the same rows isn't written again. It is
 * found by the first of them.
 */
const signedByFields = new Map<Fields, WeakMap<TaskRow, Signed>>();

export const areSameRows = (a: readonly TaskRow[], b: readonly TaskRow[]): boolean =>
  a.length === b.length && a.every((row, index) => row === b[index]);

/** Changes whenever one of the rows changes in one of the fields, whatever their order. */
export function rowsSignature(rows: readonly TaskRow[], fields: Fields): string {
  if (rows.length === 0) return '0|';
  const signed = signedByFields.get(fields) ?? new WeakMap<TaskRow, Signed>();
  signedByFields.set(fields, signed);
  const known = signed.get(rows[0]);
  if (known && areSameRows(known.rows, rows)) return known.signature;

  const texts = rows.map((row) => textOfRow(row, fields));
  const signature = `${texts.length}|${texts.sort().join(ROW_SEPARATOR)}`;
  signed.set(rows[0], { rows, signature });
  return signature;
}

/** Changes whenever a stored row of the day changes in a way that could change its runs. */
export function runsDaySignature(rows: readonly TaskRow[], dayKey: string): string {
  return rowsSignature(
    rowsOfDays(rows, [dayKey]).filter((row) => row.local_date === dayKey && !row.is_live),
    RUNS_SIGNATURE_FIELDS,
  );
}

/** A page that comes back finds the same rows, and their long signature with them. */
const knownRanges = new WeakMap<readonly TaskRow[], string>();

export function runsRangeSignature(rows: readonly TaskRow[], dayKeys: readonly string[]): string {
  const shown = rowsOfDays(rows, dayKeys);
  const signature = knownRanges.get(shown) ?? dayKeys.map((key) => runsDaySignature(shown, key)).join(';');
  knownRanges.set(shown, signature);
  return signature;
}
