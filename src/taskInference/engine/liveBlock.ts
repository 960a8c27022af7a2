import { TASK_INFERENCE_CONFIG } from '@workmosaic/shared';
import { callIdentity } from '../../sensing/index.ts';
import { type DerivedRow, type LabeledSpan, labeledSpanOf } from '../taskEventsWriter.ts';
import { blocksOf, rowsOf } from './emit.ts';
import { type Engine, tailUserId } from './engine.ts';
import { spanMinDurationSec } from './finalize.ts';
import { takesInput } from './inputs.ts';
import {
  isPlaceExpired,
  isScrollExpired,
  placeRedecisionPending,
  placeRedecisionQualifies,
} from './routing.ts';
import { isStaticFeedSpan } from './scrollBouts.ts';

/** The block in progress, in the shape of a timeline row. */
export interface LiveBlock extends DerivedRow {
  evidence: string | null;
  is_live: true;
}

/** The block that the person is working on now, open visit included. Changes nothing. */
export function getLiveBlock(engine: Engine): LiveBlock | null {
  const userId = tailUserId(engine);
  if (!takesInput(engine) || userId === null) return null;
  // A glance at something else doesn't replace the work in progress.
  const block = blocksOf(liveLabeledSpans(engine)).findLast(
    ({ active_seconds }) => active_seconds >= TASK_INFERENCE_CONFIG.MIN_CONTIGUOUS_WRITE_SEC,
  );
  if (!block || isOver(engine, block.end)) return null;
  const [row] = rowsOf(engine, [block], userId);
  if (engine.frozenBlockIds.has(row.id)) return null;
  const evidence = engine.surfaceTaskMap.sessionEvidence().get(row.session_id) ?? null;
  return { ...row, evidence, is_live: true };
}

/**
 * No block goes on across a break this long, unless the open visit began before its end and turns out to be the same
 * work.
 */
function isOver({ activeSpan, now }: Engine, endMs: number): boolean {
  const breaksOffMs = endMs + TASK_INFERENCE_CONFIG.TIMELINE_IDLE_BREAK_SEC * 1000;
  return now() >= breaksOffMs && !(activeSpan && activeSpan.first_opened_at < breaksOffMs);
}

/** The tail, and the open visit as routing will label it once it ends. */
function liveLabeledSpans(engine: Engine): readonly LabeledSpan[] {
  const preview = previewOfOpenSpan(engine);
  return preview ? [...engine.tailLabeledSpans, preview] : engine.tailLabeledSpans;
}

function previewOfOpenSpan(engine: Engine): LabeledSpan | null {
  const span = engine.activeSpan;
  if (!span || span.active_seconds < spanMinDurationSec(span)) return null;
  if (span.call_key) {
    const call = engine.surfaceTaskMap.get(callIdentity(span.call_key));
    return call ? labeledSpanOf(call, span) : null;
  }
  const entry = engine.surfaceTaskMap.get(span.surface_identity);
  if (!entry) return null;
  if (entry.kind === 'scroll') return isScrollExpired(engine, entry) ? null : labeledSpanOf(entry, span);
  const isDecidedAnew =
    isStaticFeedSpan(span) ||
    (isPlaceExpired(engine, entry, span) &&
      (placeRedecisionPending(engine, span.surface_identity) || placeRedecisionQualifies(span)));
  return isDecidedAnew ? null : labeledSpanOf(entry, span);
}
