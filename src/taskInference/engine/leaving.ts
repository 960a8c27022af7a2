import { ONE_DAY_MS } from '@workmosaic/shared';
import { callIdentity } from '../../sensing/index.ts';
import type { CurrentTask } from '../inferTaskClient.ts';
import type { SurfaceTaskMap } from '../surfaceTaskMap.ts';
import { type Engine, log, roundedSeconds } from './engine.ts';
import type { LedgerSpan, Span } from './span.ts';
import { accrueMappedSpan } from './tail.ts';

/** A description is made anew while its task goes on. */
const DESCRIBED_WITHIN_MS = 14 * ONE_DAY_MS;

/**
 * The batch without the visits of places that were excluded since. Not even a name is asked for them: one that is
 * known goes on, and the others stay in the ledger, as if they had been excluded all along.
 */
export function withoutExcluded(engine: Engine, batch: readonly Span[]): Span[] {
  const excluded: Span[] = [];
  const rest = batch.filter((span) => {
    if (span.call_key && engine.mayLeave.isExcludedCall(span.call_key)) delete span.call_key;
    if (engine.mayLeave.visit(span)) return true;
    excluded.push(span);
    return false;
  });
  for (const span of excluded) {
    const identity = span.call_key ? callIdentity(span.call_key) : span.surface_identity;
    const entry = engine.surfaceTaskMap.get(identity);
    if (entry) accrueMappedSpan(engine, entry, span);
  }
  if (excluded.length > 0)
    log(engine, 'excluded_left_out', { count: excluded.length, active_seconds: roundedSeconds(excluded) });
  return rest;
}

/** The tasks that the backend may still be told of, each without a description that could quote what is withheld. */
export function tasksThatMayLeave(
  engine: Engine,
  map: SurfaceTaskMap,
  tasks: readonly CurrentTask[],
): CurrentTask[] {
  const surfacesByTask = new Map(tasks.map((task) => [task, map.surfacesOf(task.label)]));
  const sessions = new Set(
    [...surfacesByTask.values()].flat().map((surface) => map.get(surface)?.session_id ?? ''),
  );
  const quoting = engine.mayLeave.quotingSessions(
    recentSpansOf(engine, sessions),
    engine.spanStore.readAttributions(),
  );
  return tasks.flatMap((task) => {
    const surfaces = surfacesByTask.get(task)!;
    const isExcluded = (surface: string) => engine.mayLeave.isExcludedSurface(surface.replace(/^past:/, ''));
    if (surfaces.length > 0 && surfaces.every(isExcluded)) return [];
    const isWithheld = surfaces.some(
      (surface) => quoting.has(map.get(surface)?.session_id) || isExcluded(surface),
    );
    return [isWithheld ? { label: task.label } : task];
  });
}

/** Reads from the newest visit back, since the ledger holds years. */
function* recentSpansOf({ spanStore, now }: Engine, sessions: ReadonlySet<string>): Generator<LedgerSpan> {
  const [spans, attributions, since] = [
    spanStore.readAll(),
    spanStore.readAttributions(),
    now() - DESCRIBED_WITHIN_MS,
  ];
  for (let index = spans.length - 1; index >= 0 && !(spans[index].last_active_at < since); index--) {
    if (sessions.has(attributions.get(spans[index].span_id) ?? '')) yield spans[index];
  }
}
