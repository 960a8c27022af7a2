import { parseJson, shownTitle } from '@workmosaic/shared';
import type { TaskEventRow } from '../bridge/storeRows.ts';

/** A row on its way into the store: what the table requires, and whatever else the sender knows. */
export type NewTaskEventRow = Pick<TaskEventRow, 'id' | 'occurred_at' | 'title' | 'source'> &
  Partial<TaskEventRow>;

/** The shape that pages, caches and pushes carry, made in place from a row as just read. */
export function _fromRow(stored: unknown): TaskEventRow {
  const row = stored as TaskEventRow;
  row.surfaces = parseJson(row.surfaces) as TaskEventRow['surfaces'];
  if ('activity' in row) row.activity = parseJson(row.activity) as TaskEventRow['activity'];
  return row;
}

/** A row for those who are told of it. */
export function toShownRow(stored: unknown): TaskEventRow {
  const row = _fromRow(stored);
  return { ...row, title: shownTitle(row.title) };
}

/** The values of an insert, in column order. */
export function _toParams(row: Partial<TaskEventRow>): unknown[] {
  const number = (value: unknown) => (typeof value === 'number' ? value : null);
  return [
    row.id ?? null,
    row.user_id ?? null,
    row.occurred_at ?? null,
    row.title ?? null,
    number(row.duration_minutes),
    number(row.active_seconds),
    row.source ?? null,
    row.inference_window ?? null,
    row.session_id ?? null,
    row.local_date ?? null,
    Array.isArray(row.surfaces) ? JSON.stringify(row.surfaces) : null,
    row.evidence ?? null,
    row.settled === 0 ? 0 : 1,
  ];
}
