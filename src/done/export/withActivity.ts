import { groupBy, ONE_DAY_MS } from '@workmosaic/shared';
import { resolveBlockActivity, rowEndMs, type SpanStore } from '../../stats/index.ts';
import { activeSecondsOf, type ExportRow, SLIVER_FOLD_SEC } from './exportBlocks.ts';

export type SpanLedger = Pick<SpanStore, 'warm' | 'spansInWindow' | 'readAttributions'>;

type Row = ExportRow & Parameters<typeof resolveBlockActivity>[0];

/** Gives the rows that have no list of pages yet their own. The ledger is read only when there is such a row. */
export async function withActivity(rows: readonly Row[], userId: string, spanStore: SpanLedger | null) {
  const lacking = rows.filter(lacksActivity);
  if (lacking.length === 0 || !spanStore) return rows;
  await spanStore.warm();
  const attributions = spanStore.readAttributions();
  const ofRange = spanStore.spansInWindow({ ...boundsOf(lacking), userId });
  const resolved = new Map<Row, Row>();
  // Day by day, or each row of a month would walk through the visits of the whole month.
  for (const ofDay of groupBy(lacking, (row) => Math.floor(startOf(row) / ONE_DAY_MS)).values()) {
    const { fromMs, toMs } = boundsOf(ofDay);
    const spans = ofRange.filter((span) => span.last_active_at >= fromMs && span.first_opened_at <= toMs);
    for (const row of ofDay)
      resolved.set(row, { ...row, activity: resolveBlockActivity(row, spans, attributions) });
  }
  return rows.map((row) => resolved.get(row) ?? row);
}

const startOf = (row: Row) => Date.parse(row.occurred_at);

/** Glances are printed folded, without links. */
function lacksActivity(row: Row): boolean {
  if (Array.isArray(row.activity) || Number.isNaN(startOf(row))) return false;
  return row.is_live === true || activeSecondsOf(row) >= SLIVER_FOLD_SEC;
}

function boundsOf(rows: readonly Row[]) {
  return {
    fromMs: rows.reduce((earliest, row) => Math.min(earliest, startOf(row)), Number.POSITIVE_INFINITY),
    toMs: rows.reduce((latest, row) => Math.max(latest, rowEndMs(row) ?? 0), 0),
  };
}
