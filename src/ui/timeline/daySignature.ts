import type { TaskRow } from './taskRow.ts';

/** What a day's runs are made from. */
export const RUNS_SIGNATURE_FIELDS = [
  'id',
  'title',
  'occurred_at',
  'inference_window',
  'active_seconds',
  'duration_minutes',
  'local_date',
  'session_id',
  'source',
  'surfaces',
] as const satisfies readonly (keyof TaskRow)[];

const FIELD_SEPARATOR = '\u0001';
const ROW_SEPARATOR = '\u0002';
const SURFACE_SEPARATOR = '\u0003';

/** Changes whenever one of the rows changes in one of the fields, whatever their order. */
export function rowsSignature(rows: readonly TaskRow[], fields: readonly (keyof TaskRow)[]): string {
  const texts = rows.map((row) =>
    fields
      .map((field) => {
        const value = row[field];
        return Array.isArray(value) ? value.join(SURFACE_SEPARATOR) : (value ?? '');
      })
      .join(FIELD_SEPARATOR),
  );
  return `${texts.length}|${texts.sort().join(ROW_SEPARATOR)}`;
}

/** Changes whenever a stored row of the day changes in a way that could change its runs. */
export function runsDaySignature(rows: readonly TaskRow[], dayKey: string): string {
  return rowsSignature(
    rows.filter((row) => row.local_date === dayKey && !row.is_live),
    RUNS_SIGNATURE_FIELDS,
  );
}

export function runsRangeSignature(rows: readonly TaskRow[], dayKeys: readonly string[]): string {
  return dayKeys.map((key) => runsDaySignature(rows, key)).join(';');
}
