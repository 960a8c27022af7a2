import { createHash } from 'node:crypto';
import {
  type CollapseOptions,
  collapseToBlocks,
  type LabeledSpan,
  oneLine,
  surfaceKey,
  type TimelineBlock,
} from '@workmosaic/shared';
import type { Attribution } from '../stats/index.ts';
import { formatDayInTz } from '../utils/dayInTz.ts';
import { continuationOfCall } from './engine/calls.ts';
import type { InferredTask } from './inferTaskClient.ts';
import { isContentlessCodingSpan, tellingTitleOf } from './spanIdentity.ts';
import { hasExtractedAppText, isBareAppIdentity, type SurfaceSpan } from './surfaceEvidence.ts';
import type { SurfaceTaskEntry, SurfaceTaskMap } from './surfaceTaskMap.ts';

export type { LabeledSpan, TimelineBlock } from '@workmosaic/shared';

/** What naming reads of a span. */
export interface LabelableSpan extends SurfaceSpan {
  span_id: string;
  surface_type: string;
  surface_identity: string;
  first_opened_at: number;
  last_active_at: number;
  active_seconds: number;
  call_key?: string | null;
}

/** A video call for which the model answered that it continues another task. */
export interface RefusedCallContinuation {
  label: string;
  continuation_of: string;
  /** The title that the call got in its place. */
  minted: string;
}

export interface ClusteredSpans {
  labeledSpans: LabeledSpan[];
  attributions: Attribution[];
  attributedSpanIds: Set<string>;
  refusedCallContinuations: RefusedCallContinuation[];
}

export interface ClusterInput<Span extends LabelableSpan> {
  /** As answered: anything in it may be missing or malformed. */
  tasks: readonly (InferredTask | null)[];
  spansById: ReadonlyMap<string, Span>;
  surfaceTaskMap: Pick<SurfaceTaskMap, 'get' | 'findByTitle' | 'assignTask'>;
  now: number;
  platform: string;
  /** The spans whose text was sent. */
  contentSpanIds?: ReadonlySet<string> | null;
  /** The identity under which a span's task is remembered, if not by its own surface. */
  bindingIdentity?: ((span: Span) => string) | null;
}

/**
 * Turns the answer of a labeling call into labeled spans, and binds their surfaces to the tasks. A span named by
 * several tasks belongs to the first, so that no time counts twice.
 */
export function assignClusteredSpans<Span extends LabelableSpan>(input: ClusterInput<Span>): ClusteredSpans {
  const result: ClusteredSpans = {
    labeledSpans: [],
    attributions: [],
    attributedSpanIds: new Set(),
    refusedCallContinuations: [],
  };
  if (!Array.isArray(input.tasks)) return result;
  for (const task of input.tasks) {
    const label = typeof task?.label === 'string' ? oneLine(task.label) : '';
    const spans = label ? claimSpans(task!.span_ids, input.spansById, result.attributedSpanIds) : [];
    if (spans.length > 0) bindTask(task!, label, spans, input, result);
  }
  return result;
}

function claimSpans<Span>(
  spanIds: unknown,
  spansById: ReadonlyMap<string, Span>,
  claimedIds: Set<string>,
): Span[] {
  const spans: Span[] = [];
  for (const id of Array.isArray(spanIds) ? spanIds.map(String) : []) {
    const span = spansById.get(id);
    if (!span || claimedIds.has(id)) continue;
    claimedIds.add(id);
    spans.push(span);
  }
  return spans;
}

function bindTask<Span extends LabelableSpan>(
  task: InferredTask,
  label: string,
  spans: readonly Span[],
  { surfaceTaskMap, now, platform, contentSpanIds, bindingIdentity }: ClusterInput<Span>,
  result: ClusteredSpans,
): void {
  const identityOf = (span: Span) => String(bindingIdentity ? bindingIdentity(span) : span.surface_identity);
  const named = (typeof task.continuation_of === 'string' && task.continuation_of) || null;
  const callSpans = spans.filter((span) => span.call_key);
  const isCallBoundTo = (title: string) =>
    callSpans.some((span) => surfaceTaskMap.get(identityOf(span))?.canonical_title === title);
  const { title, continuationOf, refused } =
    callSpans.length > 0
      ? continuationOfCall(named, label, callSpans[0].call_key!, isCallBoundTo)
      : continuationFor(named, label, surfaceTaskMap);
  if (refused) result.refusedCallContinuations.push(refused);
  const contentSpans = spans.filter((span) => contentSpanIds?.has(span.span_id));
  const session_id = surfaceTaskMap.assignTask(
    new Set(spans.map(identityOf)),
    title,
    continuationOf,
    now,
    task.kind === 'scroll',
    typeof task.evidence === 'string' ? task.evidence : '',
    spans.every((span) => isTooThinToAnchor(span, platform)),
    new Set(contentSpans.map(identityOf)),
  );
  for (const span of spans) {
    result.attributions.push({ span_id: span.span_id, session_id });
    result.labeledSpans.push(labeledSpanOf({ canonical_title: title, session_id, kind: task.kind }, span));
  }
}

/** A span's share of the task that its surface is bound to. */
export function labeledSpanOf(
  { canonical_title, session_id, kind }: Pick<SurfaceTaskEntry, 'canonical_title' | 'session_id' | 'kind'>,
  span: LabelableSpan,
): LabeledSpan {
  return {
    task: canonical_title,
    session_id,
    surface_key: surfaceKey(span),
    ...(kind === 'scroll' ? { kind } : {}),
    first_opened_at: span.first_opened_at,
    last_active_at: span.last_active_at,
    active_seconds: span.active_seconds,
  };
}

/**
 * A span that names no work, only an application or a window. A task made of nothing else would draw later work
 * to itself like a magnet.
 */
function isTooThinToAnchor(span: LabelableSpan, platform: string): boolean {
  if (span.call_key) return false;
  const isBare = isBareAppIdentity(span) && !tellingTitleOf(span) && !hasExtractedAppText(span);
  return isBare || isContentlessCodingSpan(span, platform);
}

export interface Continuation {
  title: string;
  continuationOf: string | null;
  refused?: RefusedCallContinuation;
}

/**
 * The same name is the same work, also where the answer doesn't say that it continues. A continued task keeps its name,
 * however the answer words it.
 */
function continuationFor(
  named: string | null,
  label: string,
  surfaceTaskMap: Pick<SurfaceTaskMap, 'findByTitle'>,
): Continuation {
  const known = (named !== null && surfaceTaskMap.findByTitle(named)) || surfaceTaskMap.findByTitle(label);
  const title = known ? known.canonical_title : label;
  return { title, continuationOf: title };
}

export function buildTimelineBlocks(
  labeledSpans: readonly LabeledSpan[],
  options: CollapseOptions,
): TimelineBlock[] {
  return collapseToBlocks(labeledSpans, options);
}

/** A timeline row as it follows from a block; the engine adds its evidence and whether it is settled. */
export interface DerivedRow {
  id: string;
  user_id: string;
  title: string;
  active_seconds: number;
  duration_minutes: number;
  source: 'inferred';
  occurred_at: string;
  inference_window: string;
  session_id: string;
  local_date: string;
  surfaces: string[];
}

/** One row per block, under an id that the same block always gets again. */
export function buildTimelineRows(
  blocks: readonly TimelineBlock[],
  { userId, tz }: { userId: string; tz?: string | null },
): DerivedRow[] {
  return blocks.map((block) => {
    const sessionId = block.session_id ?? blockId(block.task, block.start);
    const startedAt = new Date(block.start);
    return {
      id: blockId(sessionId, block.start),
      user_id: userId,
      title: block.task,
      active_seconds: Math.round(block.active_seconds),
      duration_minutes: Math.round(block.active_seconds / 60),
      source: 'inferred',
      occurred_at: startedAt.toISOString(),
      inference_window: `[${startedAt.toISOString()},${new Date(block.end).toISOString()})`,
      session_id: sessionId,
      local_date: formatDayInTz(startedAt, tz),
      surfaces: [...(block.surfaces ?? [])],
    };
  });
}

/** An id in the form of a UUID, made from a key and a start. */
function blockId(key: string, startMs: number): string {
  const digits = createHash('sha1').update(`${key}:${startMs}`).digest('hex').slice(0, 32);
  return digits.replace(/^(.{8})(.{4})(.{4})(.{4})(.{12})$/, '$1-$2-$3-$4-$5');
}
