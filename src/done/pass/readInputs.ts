/** Reads the typed lines and pushes of some days. The files hold years, so reading pauses to free the event loop. */
import { existsSync } from 'node:fs';
import { setImmediate } from 'node:timers/promises';
import { groupBy, ONE_DAY_MS } from '@workmosaic/shared';
import type { rowDays, Span } from '../../stats/index.ts';
import { sqliteEngine } from '../../storage/index.ts';
import type { DeltaRow } from '../../taskInference/index.ts';
import { tailEventBatches } from '../../utils/jsonlTail.ts';
import type { PushRow } from './pushes.ts';
import { dateRowsBySpan, daysAround } from './visitIndex.ts';

/** How many rows are dated without a pause: a few milliseconds' work. */
const ROWS_PER_TURN = 500;

interface DaysOfUser {
  userId: string;
  days: readonly string[];
}

/** The typed lines by the day of the visit in which they were typed. */
export async function readTypedRows(
  deltasPath: string,
  { userId, days }: DaysOfUser,
  ownSpans: readonly Span[],
): Promise<Map<string, DeltaRow[]>> {
  if (!existsSync(deltasPath)) return new Map();
  const nearDays = new Set(days.flatMap(daysAround));
  const rows: DeltaRow[] = [];
  const only = new RegExp(`"local_date":"(?:${[...nearDays].join('|')})"`);
  const sinceTs = Math.min(...[...nearDays].map((day) => Date.parse(day))) - ONE_DAY_MS;
  const tail = { capBytes: Number.POSITIVE_INFINITY, sinceTs, only };
  for await (const { events } of tailEventBatches(deltasPath, tail)) {
    for (const row of events as unknown as (DeltaRow | null)[]) {
      if (row?.user_id === userId && nearDays.has(row.local_date) && typeof row.ts === 'number')
        rows.push(row);
    }
  }

  const dated: DeltaRow[] = [];
  for (const [writtenOn, written] of groupBy(rows, (row) => row.local_date)) {
    const around = daysAround(writtenOn).filter((day) => nearDays.has(day));
    const spans = ownSpans.filter((span) => around.includes(span.local_date));
    for (let first = 0; first < written.length; first += ROWS_PER_TURN) {
      await setImmediate();
      dated.push(...dateRowsBySpan(written.slice(first, first + ROWS_PER_TURN), spans));
    }
  }
  return groupBy(dated, (row) => row.local_date);
}

/**
 * The pushes by the day of the row during which they were made, or else by their own, and all repositories that were ever
 * pushed to. Opens the file for reading only: `outcomes` owns it.
 */
export function readPushRows(
  outcomesPath: string,
  { userId, days }: DaysOfUser,
  dayOf: ReturnType<typeof rowDays>,
): { byDay: Map<string, PushRow[]>; repositories: string[] } {
  const Database = sqliteEngine();
  if (!Database || !existsSync(outcomesPath)) return { byDay: new Map(), repositories: [] };
  const db = new Database(outcomesPath, { readonly: true });
  try {
    const ofDay = db.prepare<[string, string], PushRow>(`
      SELECT repo, ref, head, commits, pushed_at FROM work_outcomes
      WHERE user_id = ? AND type = 'push' AND local_date = ? ORDER BY pushed_at`);
    const dated = [...new Set(days.flatMap(daysAround))].flatMap((ownDay) =>
      ofDay
        .all(userId, ownDay)
        .map((push) => ({ push, day: dayOf({ last_active_at: push.pushed_at }) ?? ownDay })),
    );
    const byDay = new Map(
      days.map((day) => [day, dated.filter((each) => each.day === day).map(({ push }) => push)]),
    );
    const repositories = db
      .prepare<[string], string>('SELECT DISTINCT repo FROM work_outcomes WHERE user_id = ?')
      .pluck()
      .all(userId);
    return { byDay, repositories };
  } finally {
    db.close();
  }
}
