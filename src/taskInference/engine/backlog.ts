import { TASK_INFERENCE_CONFIG } from '@workmosaic/shared';
import { type Engine, log } from './engine.ts';
import type { LedgerSpan, Span } from './span.ts';

const { ARTIFACT_PROMOTION_ACTIVE_SEC } = TASK_INFERENCE_CONFIG;

/** Puts a span into the backlog; its surface's time counts toward sending the surface's text. */
export function awaitLabeling(engine: Engine, span: Span): void {
  engine.unclusteredSpans.push(span);
  noteContentEligibility(engine, span);
}

/** A surface's text may be sent once the person has given it 90 seconds that day, in one visit or in several. */
export function noteContentEligibility(engine: Engine, span: LedgerSpan): void {
  const identity = span.surface_identity;
  if (span.promoted || engine.promotedSurfaces.has(identity)) {
    engine.promotedSurfaces.add(identity);
    return;
  }
  const seconds = (engine.surfaceSeconds.get(identity) ?? 0) + span.active_seconds;
  if (seconds < ARTIFACT_PROMOTION_ACTIVE_SEC) {
    engine.surfaceSeconds.set(identity, seconds);
    return;
  }
  engine.promotedSurfaces.add(identity);
  engine.surfaceSeconds.delete(identity);
  log(engine, 'surface_promoted', { surface_identity: identity, cumulative_seconds: Math.round(seconds) });
}
