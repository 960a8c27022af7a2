import { activeSecondsOf, rowEndMs } from '@workmosaic/shared';
import { resolveBlockActivity, type SpanStore } from '../../stats/index.ts';
import { type ExportRow, SLIVER_FOLD_SEC } from './exportBlocks.ts';

export type SpanLedger = Pick<SpanStore, 'warm' | 'spansInWindow' | 'readAttributions'>;

type Row = ExportRow & Parameters<typeof resolveBlockActivity>[0];

/** Adds the list of pages and windows to the rows that lack one. The span ledger is read only if there are any. */
export async function withActivity(rows: readonly Row[], userId: string, spanStore: SpanLedger | null) {
  const lacking = rows.filter(lacksActivity);
  if (lacking.length === 0 || !spanStore) return rows;
  const fromMs = Math.min(...lacking.map(startOf));
  const toMs = Math.max(...lacking.map((row) => rowEndMs(row) ?? 0));
  await spanStore.warm({ fromMs, toMs });
  const [spans, attributions] = [
    spanStore.spansInWindow({ fromMs, toMs, userId }),
    spanStore.readAttributions(),
  ];
  return rows.map((row) =>
    lacksActivity(row) ? { ...row, activity: resolveBlockActivity(row, spans, attributions) } : row,
  );
}

const startOf = (row: Row) => Date.parse(row.occurred_at);

/** A glance needs no list of pages: the document prints it without links. */
function lacksActivity(row: Row): boolean {
  if (Array.isArray(row.activity) || Number.isNaN(startOf(row))) return false;
  return row.is_live === true || activeSecondsOf(row) >= SLIVER_FOLD_SEC;
}
