import { surfaceKey } from '@workmosaic/shared';
import type { LiveRow, UnnamedVisit } from '../../bridge/channels/timeline.ts';
import {
  buildActivity,
  dayAsItStands,
  type RecordedNow,
  type Span,
  windowAround,
} from '../../stats/index.ts';
import { windowNameOf } from '../../taskInference/index.ts';
import type { SpanLedger } from './withActivity.ts';

export type StoredDays = RecordedNow['taskEventStore'];

/** What of a running day isn't stored yet. Each is asked at the moment of use. */
export interface RunningDay {
  getSpanStore(): SpanLedger | null;
  getLiveBlock(): LiveRow | null;
  getOpenVisit(): Span | null;
  getUnnamedVisit(): UnnamedVisit | null;
  dayOfWork: RecordedNow['dayOfWork'];
}

/**
 * The day's rows and, while it runs, what waits for a row, under the names of its windows. They add up to the active
 * time that the pages show.
 */
export async function rowsOfDay(
  deps: RunningDay,
  taskEventStore: StoredDays,
  { userId, localDate }: { userId: string; localDate: string },
) {
  const spanStore = deps.getSpanStore();
  const window = windowAround(localDate);
  if (!spanStore || window.toMs <= (taskEventStore.getWatermark(userId) ?? 0)) {
    const stored = taskEventStore.selectLocalDateRange({ userId, fromDate: localDate, toDate: localDate });
    if (stored.error) throw new Error(stored.error.message);
    return stored.data;
  }
  await spanStore.warm(window);
  const [live, openVisit, unnamed] = [deps.getLiveBlock(), deps.getOpenVisit(), deps.getUnnamedVisit()];
  const { dayOfWork } = deps;
  const recorded = { userId, taskEventStore, spanStore, live, openVisit, dayOfWork };
  const { rows, waiting } = dayAsItStands(recorded, localDate);
  const current = unnamed && waiting.findLast((visit) => surfaceKey(visit) === unnamed.surface);
  return [
    // With an unnamed visit, the live row is what the person did before.
    ...rows.map((row) => ('is_live' in row ? { ...row, is_live: !unnamed, settled: 0 } : row)),
    ...waiting.map((visit) => ({ ...rowOfVisit(visit), is_live: visit === current })),
  ];
}

function rowOfVisit(visit: Span) {
  const [start, end] = [visit.first_opened_at, visit.last_active_at].map((ms) => new Date(ms).toISOString());
  return {
    id: visit.span_id,
    title: windowNameOf(visit),
    occurred_at: start,
    inference_window: `[${start},${end})`,
    active_seconds: visit.active_seconds,
    duration_minutes: null,
    local_date: visit.local_date,
    session_id: visit.session_id,
    surfaces: [surfaceKey(visit)],
    activity: buildActivity([visit]),
    settled: 0,
  };
}
