import { groupBy } from '@workmosaic/shared';
import type { DeltaRow } from './deltaRow.ts';

/** A native read may trail what it shows by this much. */
export const NATIVE_LAG_MS = 180_000;
/** The read that a return to an application starts comes before that visit's span opens. */
export const NATIVE_LEAD_MS = 10_000;
/** A web row this long after its span's last activity still belongs to it. */
export const WEB_SPAN_SLACK_MS = 30_000;

/** What the join reads of a span. */
export interface TimedSpan {
  span_id: string;
  app: string;
  surface_identity: string;
  first_opened_at: number;
  last_active_at: number;
}

export type SpanGroups<S> = ReadonlyMap<string | null, readonly S[]>;

export interface EventTime<S> {
  /** When the row happened. */
  t: number;
  span: S | null;
}

type TimedRow = Pick<DeltaRow, 'ts' | 'read' | 'kind' | 'app' | 'surface_identity' | 'read_identity'>;

/** The two groupings that `eventTime` takes. */
export function groupSpans<S extends TimedSpan>(
  spans: readonly S[],
): { spansByApp: SpanGroups<S>; spansBySurface: SpanGroups<S> } {
  return {
    spansByApp: groupBy(spans, (span) => span.app),
    spansBySurface: groupBy(spans, (span) => span.surface_identity),
  };
}

/** When a row happened, and in which span. Of equally good spans the first wins. */
export function eventTime<S extends TimedSpan>(
  row: TimedRow,
  spansByApp: SpanGroups<S>,
  spansBySurface: SpanGroups<S>,
): EventTime<S> {
  const { ts } = row;
  if (row.read !== 'ax') return { t: ts, span: spanHolding(ts, spansBySurface.get(row.surface_identity)) };
  const span = row.read_identity
    ? nearestSpan(row, spansBySurface.get(row.read_identity))
    : spanAround(row, spansByApp.get(row.app));
  if (!span) return { t: ts, span };
  const isAhead = span.first_opened_at > ts;
  return { t: isAhead ? span.first_opened_at : Math.min(ts, span.last_active_at - 1), span };
}

function spanHolding<S extends TimedSpan>(ts: number, spans: readonly S[] = []): S | null {
  let latest: S | null = null;
  for (const span of spans) {
    if (span.first_opened_at > ts || ts > span.last_active_at + WEB_SPAN_SLACK_MS) continue;
    if (!latest || span.first_opened_at > latest.first_opened_at) latest = span;
  }
  return latest;
}

function isInReach(span: TimedSpan, ts: number): boolean {
  return span.first_opened_at <= ts + NATIVE_LEAD_MS && span.last_active_at >= ts - NATIVE_LAG_MS;
}

function nearestSpan<S extends TimedSpan>({ ts, app }: TimedRow, spans: readonly S[] = []): S | null {
  let nearest: S | null = null;
  let least = Number.POSITIVE_INFINITY;
  for (const span of spans) {
    if (!isInReach(span, ts) || span.app !== app) continue;
    const distance = Math.max(span.first_opened_at - ts, ts - span.last_active_at, 0);
    if (distance >= least) continue;
    nearest = span;
    least = distance;
  }
  return nearest;
}

/** For a read that doesn't say which view it shows. */
function spanAround<S extends TimedSpan>({ ts, kind }: TimedRow, spans: readonly S[] = []): S | null {
  let next: S | null = null;
  let behind: S | null = null;
  for (const span of spans) {
    if (!isInReach(span, ts)) continue;
    if (span.first_opened_at > ts) {
      if (!next || span.first_opened_at < next.first_opened_at) next = span;
    } else if (!behind || span.last_active_at > behind.last_active_at) {
      behind = span;
    }
  }
  // A snapshot is a change of view, and the new view's span opens on the tick after the read that showed it.
  return kind === 'snapshot' ? (next ?? behind) : (behind ?? next);
}
