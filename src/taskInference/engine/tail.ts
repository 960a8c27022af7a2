import { TASK_INFERENCE_CONFIG } from '@workmosaic/shared';
import type { SurfaceTaskEntry } from '../surfaceTaskMap.ts';
import { type LabeledSpan, labeledSpanOf } from '../taskEventsWriter.ts';
import { type Engine, log } from './engine.ts';
import type { Span } from './span.ts';

/** Continues the task that a surface is bound to. */
export function accrueMappedSpan(engine: Engine, entry: SurfaceTaskEntry, span: Span): void {
  pushLabeledSpans(engine, [labeledSpanOf(entry, span)]);
  appendAttributions(engine, [{ span_id: span.span_id, session_id: entry.session_id }]);
}

/**
 * The one way into the tail. What lies behind the watermark is written and final, so a span that starts there comes in
 * with its later part alone.
 */
export function pushLabeledSpans(engine: Engine, spans: readonly LabeledSpan[]): void {
  const { watermarkMs } = engine;
  for (const span of spans) {
    const part = partAfterWatermark(span, watermarkMs);
    if (part) engine.tailLabeledSpans.push(part);
    if (watermarkMs === null || part === span) continue;
    log(engine, span.last_active_at <= watermarkMs ? 'late_span_behind_wall' : 'span_straddles_wall', {
      session_id: span.session_id,
      surface_key: span.surface_key,
      active_seconds: Math.round(span.active_seconds),
      behind_sec: Math.round((watermarkMs - span.first_opened_at) / 1000),
    });
  }
}

/**
 * The part of a visit that isn't final yet. Null where that is too short for a row of its own. An extension that was
 * away reports a page that came to the front in the very second in which the last application was left, and hours may
 * have been spent there.
 */
export function partAfterWatermark<
  Visit extends Pick<Span, 'first_opened_at' | 'last_active_at' | 'active_seconds'>,
>(visit: Visit, watermarkMs: number | null): Visit | null {
  const { first_opened_at, last_active_at } = visit;
  if (watermarkMs === null || first_opened_at > watermarkMs) return visit;
  const share = Math.max(0, last_active_at - watermarkMs) / Math.max(1, last_active_at - first_opened_at);
  const active_seconds = visit.active_seconds * share;
  if (active_seconds < TASK_INFERENCE_CONFIG.INFERENCE_SKIP_FLOOR_SEC) return null;
  return { ...visit, first_opened_at: watermarkMs + 1, active_seconds };
}

export function appendAttributions(
  engine: Engine,
  attributions: { span_id: string; session_id: string }[],
): void {
  if (attributions.length > 0) trackWrite(engine, engine.spanStore.appendAttributions(attributions));
}

/** Notes a ledger write until it is on disk: pausing and quitting wait for it. */
export function trackWrite(engine: Engine, write: Promise<void> | undefined): Promise<void> {
  if (!write) return Promise.resolve();
  const tracked = write.finally(() => engine.ledgerWrites.delete(tracked));
  engine.ledgerWrites.add(tracked);
  return tracked;
}

/** The instant a continuation affirms its binding: the visit's own last activity, however late it closed. */
export function affirmedAt(engine: Engine, span: Span): number {
  return Math.min(span.last_active_at, engine.now());
}
