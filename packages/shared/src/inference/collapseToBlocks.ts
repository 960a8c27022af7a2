import { rankedTotals } from '../totals.ts';
import { TASK_INFERENCE_CONFIG } from './taskInferenceConfig.ts';
import { MIXED_POOL_TITLE, MOSTLY_POOL_PREFIX } from './taskTitles.ts';

/** A span's share of a named task. */
export interface LabeledSpan {
  task: string;
  session_id: string;
  /** The application or host the span was on. */
  surface_key: string;
  /** Present on spans of a scrolling bout only. */
  kind?: 'scroll';
  /** Epoch milliseconds. */
  first_opened_at: number;
  last_active_at: number;
  active_seconds: number;
}

/** A contiguous piece of one task, or of several tasks too short to stand alone. */
export interface TimelineBlock {
  task: string;
  /** Absent on a pool. */
  session_id?: string;
  /** Epoch milliseconds. */
  start: number;
  end: number;
  active_seconds: number;
  surfaces: string[];
}

export interface CollapseOptions {
  writeMinSec: number;
  idleGapMs: number;
}

const SCROLL_FILL_GAP_MS = TASK_INFERENCE_CONFIG.EPISODE_GLANCE_BREAK_SEC * 1000;
const SCROLL_FILL_SHARE = TASK_INFERENCE_CONFIG.FILL_SHARE_FLOOR;

/**
 * Folds labeled spans into the blocks of the timeline. One pass over the spans in time order, in which no decision
 * looks ahead: spans that come later only extend the last block or add blocks, so a row keeps its id while the day
 * goes on.
 */
export function collapseToBlocks(spans: readonly LabeledSpan[], options: CollapseOptions): TimelineBlock[] {
  const blocks: RunningBlock[] = [];
  let running: RunningBlock | undefined;
  for (const span of [...spans].sort(bySpanOrder)) {
    if (running && belongsTo(running, span, options)) {
      append(running, span);
    } else {
      running = openBlock(span, running?.end ?? span.first_opened_at);
      blocks.push(running);
    }
  }
  return blocks.map(toTimelineBlock);
}

interface RunningBlock {
  spans: LabeledSpan[];
  isPool: boolean;
  start: number;
  end: number;
  activeSeconds: number;
  /** The unbroken run of one task at the block's end; the whole block unless it is a pool. */
  run: TaskRun;
}

/** A task goes by its session alone: its title may change, and two calls in a row may have the same. */
interface TaskRun {
  session_id: string;
  activeSeconds: number;
}

function belongsTo(block: RunningBlock, span: LabeledSpan, options: CollapseOptions): boolean {
  if (span.first_opened_at - block.end >= options.idleGapMs) return false;
  if (span.kind === 'scroll' && !fillsBlock(block, span)) return false;
  const isSameTask = block.run.session_id === span.session_id;
  if (block.isPool) {
    const runSeconds = (isSameTask ? block.run.activeSeconds : 0) + span.active_seconds;
    return runSeconds < options.writeMinSec;
  }
  return (
    isSameTask || (block.activeSeconds < options.writeMinSec && span.active_seconds < options.writeMinSec)
  );
}

/** A feed looked at now and then must not become one long stretch of scrolling. */
function fillsBlock(block: RunningBlock, span: LabeledSpan): boolean {
  const extentMs = Math.max(block.end, span.last_active_at) - block.spans[0].first_opened_at;
  const activeMs = (block.activeSeconds + span.active_seconds) * 1000;
  return span.first_opened_at - block.end <= SCROLL_FILL_GAP_MS && activeMs >= extentMs * SCROLL_FILL_SHARE;
}

/**
 * Spans overlap where the clock was set back; blocks never do. One that has no time of its own left still gets an
 * instant, since its start makes its id.
 */
function openBlock(span: LabeledSpan, previousEnd: number): RunningBlock {
  const start = Math.max(previousEnd, span.first_opened_at);
  return {
    spans: [span],
    isPool: false,
    start,
    end: Math.max(start > span.first_opened_at ? start + 1 : start, span.last_active_at),
    activeSeconds: span.active_seconds,
    run: startRun(span),
  };
}

function append(block: RunningBlock, span: LabeledSpan): void {
  if (block.run.session_id === span.session_id) {
    block.run.activeSeconds += span.active_seconds;
  } else {
    block.isPool = true;
    block.run = startRun(span);
  }
  block.spans.push(span);
  block.end = Math.max(block.end, span.last_active_at);
  block.activeSeconds += span.active_seconds;
}

function startRun({ session_id, active_seconds }: LabeledSpan): TaskRun {
  return { session_id, activeSeconds: active_seconds };
}

function toTimelineBlock(block: RunningBlock): TimelineBlock {
  const { spans, isPool, start, end, activeSeconds } = block;
  return {
    task: isPool ? poolTitle(spans, activeSeconds) : spans[spans.length - 1].task,
    ...(isPool ? {} : { session_id: spans[0].session_id }),
    start,
    end,
    active_seconds: activeSeconds,
    surfaces: [...new Set(spans.map((span) => span.surface_key))],
  };
}

function poolTitle(spans: readonly LabeledSpan[], poolSeconds: number): string {
  const [[task, activeSeconds]] = rankedTotals(
    spans,
    (span) => span.task,
    (span) => span.active_seconds,
  );
  return activeSeconds * 2 > poolSeconds ? MOSTLY_POOL_PREFIX + task : MIXED_POOL_TITLE;
}

/** A total order, so that the blocks depend on the spans alone and not on the order in which they were labeled. */
function bySpanOrder(a: LabeledSpan, b: LabeledSpan): number {
  return (
    a.first_opened_at - b.first_opened_at ||
    a.last_active_at - b.last_active_at ||
    compareTexts(a.session_id, b.session_id) ||
    compareTexts(a.surface_key, b.surface_key) ||
    compareTexts(a.task, b.task) ||
    a.active_seconds - b.active_seconds ||
    compareTexts(a.kind ?? '', b.kind ?? '')
  );
}

function compareTexts(a: string, b: string): number {
  if (a === b) return 0;
  return a < b ? -1 : 1;
}
