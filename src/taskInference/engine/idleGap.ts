import { TASK_INFERENCE_CONFIG } from '@workmosaic/shared';
import { type Engine, log } from './engine.ts';
import { finalizeOpenSpan } from './finalize.ts';
import { noteReturn } from './watching.ts';

const { CONTINUATION_MAP_IDLE_WIPE_SEC } = TASK_INFERENCE_CONFIG;

/** Notes that the person was active, for the length of their next absence. */
export function noteActivityForGap(engine: Engine, at: number): void {
  engine.gapBaselineAt = laterOf(engine.gapBaselineAt ?? at, at, engine.now());
}

/** Notes real input: it moves the idle clock, as nothing else does. */
export function noteInput(engine: Engine, at: number): void {
  noteReturn(engine, at);
  engine.lastInputActivityAt = laterOf(engine.lastInputActivityAt, at, engine.now());
  noteActivityForGap(engine, at);
}

/** Never ahead of the clock: after a correction, idleness would otherwise wait until the clock caught up. */
function laterOf(known: number, at: number, now: number): number {
  return Math.min(Math.max(known, at), now);
}

/**
 * After six hours away nothing continues by itself: work resumed then begins new sessions. Has to be called before
 * the input that ends the absence is noted.
 */
export function maybeIdleGapWipe(engine: Engine, baseline: number | null = engine.gapBaselineAt): void {
  const entries = engine.surfaceTaskMap.size;
  if (entries === 0 || baseline === null) return;
  const gapSec = (engine.now() - baseline) / 1000;
  if (gapSec < CONTINUATION_MAP_IDLE_WIPE_SEC) return;
  // What was done before the absence still belongs to the old tasks.
  void finalizeOpenSpan(engine);
  void engine.surfaceTaskMap.clear();
  log(engine, 'map_idle_wipe', {
    gap_hours: Math.round(gapSec / 360) / 10,
    entries_dropped: entries,
  });
}
