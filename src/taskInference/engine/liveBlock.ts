import { groupBy, surfaceKey, TASK_INFERENCE_CONFIG } from '@workmosaic/shared';
import type { UnnamedVisit } from '../../bridge/channels/timeline.ts';
import { boundSurfaceOf } from '../spanIdentity.ts';
import { type DerivedRow, type LabeledSpan, labeledSpanOf } from '../taskEventsWriter.ts';
import { taskOfCall } from './calls.ts';
import { blocksOf, rowsOf } from './emit.ts';
import { type Engine, tailUserId, totalSeconds } from './engine.ts';
import { spanMinDurationSec } from './finalize.ts';
import { takesInput } from './inputs.ts';
import { windowNameOf } from './plainNames.ts';
import {
  isPlaceExpired,
  isScrollExpired,
  placeRedecisionPending,
  placeRedecisionQualifies,
} from './routing.ts';
import { isStaticFeedSpan } from './scrollBouts.ts';
import type { Span } from './span.ts';

const { MIN_CONTIGUOUS_WRITE_SEC, TIMELINE_IDLE_BREAK_SEC } = TASK_INFERENCE_CONFIG;
const BREAK_MS = TIMELINE_IDLE_BREAK_SEC * 1000;

/** The block in progress, in the shape of a timeline row. */
export interface LiveBlock extends DerivedRow {
  evidence: string | null;
  is_live: true;
  current_task: string;
}

/** The block that the person is working on now, open visit included. Changes nothing. */
export function getLiveBlock(engine: Engine): LiveBlock | null {
  const userId = tailUserId(engine);
  if (!takesInput(engine) || userId === null) return null;
  const spans = liveLabeledSpans(engine);
  const block = blocksOf(spans).findLast(isMoreThanMoment);
  if (!block || isOver(engine, block.end)) return null;
  const [row] = rowsOf(engine, [block], userId);
  if (engine.frozenBlockIds.has(row.id)) return null;
  const evidence = engine.surfaceTaskMap.sessionEvidence().get(row.session_id) ?? null;
  return { ...row, evidence, is_live: true, current_task: spans.at(-1)!.task };
}

/** A moment at something else doesn't replace the work in progress. */
const isMoreThanMoment = ({ active_seconds }: Pick<Span, 'active_seconds'>) =>
  active_seconds >= MIN_CONTIGUOUS_WRITE_SEC;

/**
 * What the person is on while nothing has named it yet: they are there still, or elsewhere only for a moment. Null as
 * soon as they are back at named work.
 */
export function getUnnamedVisit(engine: Engine): UnnamedVisit | null {
  const own = currentVisits(engine);
  const visit = own.at(-1);
  if (!visit) return null;
  return {
    user_id: visit.user_id,
    title: windowNameOf(visit),
    surface: surfaceKey(own[0]),
    active_seconds: Math.round(totalSeconds(own)),
    start_ms: own[0].first_opened_at,
    end_ms: visit.last_active_at,
  };
}

/** A call is one place, whatever is looked at during it. */
const placeOf = ({ call_key, surface_identity }: Span) => call_key ?? surface_identity;

/** All of the current visits to the place that the person is on, if it has no name. */
function currentVisits(engine: Engine): readonly Span[] {
  if (!takesInput(engine) || tailUserId(engine) === null) return [];
  const open = getOpenVisit(engine);
  const isUnnamed = open !== null && open.session_id === null;
  const named = blocksOf(liveLabeledSpans(engine)).findLast(isMoreThanMoment);
  const visits = [...waitingVisits(engine), ...(isUnnamed ? [open] : [])].filter(
    ({ last_active_at }) => last_active_at >= (named?.end ?? 0),
  );
  const byPlace = groupBy(visits, placeOf);
  const visit = visits.findLast((each) =>
    isMoreThanMoment({ active_seconds: totalSeconds(byPlace.get(placeOf(each))!) }),
  );
  if (!visit || engine.now() - visit.last_active_at >= BREAK_MS) return [];
  return byPlace.get(placeOf(visit))!;
}

/** The visits that ended without a name, also while the backend is asked for it. */
const waitingVisits = ({ inflightBatches, unclusteredSpans }: Engine): Span[] => [
  ...[...inflightBatches].flatMap(({ spans }) => spans),
  ...unclusteredSpans,
];

/**
 * What the person did before and nothing has named yet, in the blocks that it would make under the names of its windows.
 * Without a connection, that may be days.
 */
export function getWaitingWork(engine: Engine): UnnamedVisit[] {
  const userId = tailUserId(engine);
  if (userId === null) return [];
  const current = new Set(currentVisits(engine));
  const waiting = waitingVisits(engine).filter((visit) => !current.has(visit));
  if (waiting.length === 0) return [];
  const named = liveLabeledSpans(engine);
  const underWindows = waiting.map((visit) =>
    labeledSpanOf({ canonical_title: windowNameOf(visit), session_id: boundSurfaceOf(visit) }, visit),
  );
  const isNamed = ({ start, end }: { start: number; end: number }) =>
    named.some(({ first_opened_at }) => first_opened_at >= start && first_opened_at < end);
  return blocksOf([...named, ...underWindows])
    .filter((block) => isMoreThanMoment(block) && !isNamed(block))
    .map(({ task, surfaces, active_seconds, start, end }) => ({
      user_id: userId,
      title: task,
      surface: surfaces[0],
      active_seconds: Math.round(active_seconds),
      start_ms: start,
      end_ms: end,
    }));
}

/** The visit that is going on, once it is long enough to be kept, with the session that its known surface continues. */
export function getOpenVisit(engine: Engine): Span | null {
  const span = engine.activeSpan;
  if (!span || span.user_id !== tailUserId(engine) || span.active_seconds < spanMinDurationSec(span))
    return null;
  return { ...span, session_id: previewOfOpenSpan(engine)?.session_id ?? null };
}

/**
 * No block goes on across a break this long, unless the open visit began before its end and turns out to be the same
 * work.
 */
function isOver({ activeSpan, now }: Engine, endMs: number): boolean {
  const breaksOffMs = endMs + BREAK_MS;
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
    const task = taskOfCall(engine, span.call_key, span);
    return task && labeledSpanOf(task, span);
  }
  const entry = engine.surfaceTaskMap.get(boundSurfaceOf(span));
  if (!entry) return null;
  if (entry.kind === 'scroll') return isScrollExpired(engine, entry) ? null : labeledSpanOf(entry, span);
  const isDecidedAnew =
    isStaticFeedSpan(span) ||
    (isPlaceExpired(engine, entry, span) &&
      (placeRedecisionPending(engine, span) || placeRedecisionQualifies(span)));
  return isDecidedAnew ? null : labeledSpanOf(entry, span);
}
