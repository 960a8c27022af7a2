import { rowEndMs } from '@workmosaic/shared';
import type { ActivityItem, TaskEventRow } from '../bridge/storeRows.ts';
import { type Attributions, type BlockRowWindow, buildActivity, selectBlockSpans } from './blockActivity.ts';
import type { Span } from './spanStore.ts';

/**
 * The pages and windows behind any row: the stored list of a final one, and the same list, made now, of a row that
 * has none yet. `candidates` may cover more than the row.
 */
export function resolveBlockActivity(
  row: BlockRowWindow & Pick<TaskEventRow, 'duration_minutes'> & { activity?: ActivityItem[] | null },
  candidates: readonly Span[],
  attributions: Attributions,
): ActivityItem[] {
  if (Array.isArray(row.activity)) return row.activity;
  const start = Date.parse(row.occurred_at);
  const end = rowEndMs(row);
  if (Number.isNaN(start) || end === null) return [];
  const overlapping = candidates.filter(
    (span) => (span.last_active_at ?? 0) >= start && (span.first_opened_at ?? 0) <= end,
  );
  return buildActivity(selectBlockSpans({ row, candidates: overlapping, attributions }).picked);
}
