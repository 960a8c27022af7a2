import { holdsVisit } from '@workmosaic/shared';
import {
  type BlockSpan,
  CATEGORY_COLORS,
  CATEGORY_LABELS,
  categorizeSurface,
  categoryLabelOf,
  spanSurfaceKey,
  surfaceColor,
  surfaceLabel,
} from '../surfaces/index.ts';
import { spanExtentMs } from './blockBreakdown.ts';
import type { TimelineBlock } from './timelineBlocks.ts';

export const SPAN_LANE_GAP_MS = 30_000;
/** So that the shortest visit can still be seen and pointed at. */
export const RIBBON_MIN_WIDTH_PCT = 0.4;

type TaskIndexOf = (span: BlockSpan) => number | null;

/** Spans that follow each other on one surface and task. */
export interface SpanLane {
  key: string;
  surfaceKey: string;
  taskIndex: number | null;
  first_opened_at: number;
  last_active_at: number;
  active_seconds: number;
  /** The part of the extent in which the person was really active. */
  honest_ms: number;
}

/** Joins neighbouring spans; they come sorted by their start. */
export function mergeSpanLanes(
  spans: readonly BlockSpan[],
  gapMs = SPAN_LANE_GAP_MS,
  taskIndexOf?: TaskIndexOf,
): SpanLane[] {
  const lanes: SpanLane[] = [];
  for (const span of spans) {
    const surfaceKey = spanSurfaceKey(span);
    const taskIndex = taskIndexOf?.(span) ?? null;
    const honestMs = Math.min(spanExtentMs(span), Math.max(0, span.active_seconds * 1000));
    const lane = lanes.at(-1);
    if (
      lane?.surfaceKey === surfaceKey &&
      lane.taskIndex === taskIndex &&
      span.first_opened_at - lane.last_active_at <= gapMs
    ) {
      lane.last_active_at = Math.max(lane.last_active_at, span.last_active_at);
      lane.active_seconds += span.active_seconds;
      lane.honest_ms += honestMs;
    } else {
      lanes.push({
        key: span.span_id,
        surfaceKey,
        taskIndex,
        first_opened_at: span.first_opened_at,
        last_active_at: span.last_active_at,
        active_seconds: span.active_seconds,
        honest_ms: honestMs,
      });
    }
  }
  return lanes;
}

export interface RibbonSegment {
  key: string;
  /** Place and width in percent of the window. */
  leftPct: number;
  widthPct: number;
  color: string;
  surface: string;
  category: string;
  activeSeconds: number;
  startMs: number;
  endMs: number;
  /** 0 to 1: how much of the segment the person was active. */
  solidFraction: number;
  taskIndex: number | null;
}

const clamp = (value: number, min: number, max: number) => Math.min(Math.max(value, min), max);

/**
 * The visits of a block. One that reaches beyond the block belongs to the next with all its time; one that began before
 * it is drawn from the block's start on.
 */
export function spansOfBlock(
  spans: readonly BlockSpan[],
  { start_ms, end_ms, is_live }: Pick<TimelineBlock, 'start_ms' | 'end_ms' | 'is_live'>,
): BlockSpan[] {
  // A live block has grown by the time its visits are read.
  const extent = { start: start_ms, end: is_live ? Number.POSITIVE_INFINITY : end_ms };
  return spans
    .filter((span) => holdsVisit(extent, span))
    .map((span) => ({
      ...span,
      first_opened_at: clamp(span.first_opened_at, start_ms, end_ms),
      last_active_at: Math.min(span.last_active_at, end_ms),
    }));
}

/** The spans of a window as pieces of one bar. */
export function spanRibbonSegments(
  spans: readonly BlockSpan[],
  startMs: number,
  endMs: number,
  taskIndexOf: TaskIndexOf,
): RibbonSegment[] {
  const windowMs = Math.max(1, endMs - startMs);
  return mergeSpanLanes(spans, SPAN_LANE_GAP_MS, taskIndexOf).map((lane) => {
    const extentMs = lane.last_active_at - lane.first_opened_at;
    const widthPct = clamp((extentMs / windowMs) * 100, RIBBON_MIN_WIDTH_PCT, 100);
    return {
      key: lane.key,
      leftPct: clamp(((lane.first_opened_at - startMs) / windowMs) * 100, 0, 100 - widthPct),
      widthPct,
      // The legend has one colour for all that is of no category.
      color: CATEGORY_COLORS[categorizeSurface(lane.surfaceKey) ?? 'other'],
      surface: surfaceLabel(lane.surfaceKey),
      category: categoryLabelOf(lane.surfaceKey),
      activeSeconds: lane.active_seconds,
      startMs: lane.first_opened_at,
      endMs: lane.last_active_at,
      solidFraction: extentMs <= 0 ? 1 : clamp(lane.honest_ms / extentMs, 0, 1),
      taskIndex: lane.taskIndex,
    };
  });
}

/** One entry a category, in the order and colour in which it first appears. */
export function ribbonLegend(segments: readonly RibbonSegment[]): { label: string; color: string }[] {
  const colors = new Map<string, string>();
  for (const { category, color } of segments) if (!colors.has(category)) colors.set(category, color);
  return [...colors].map(([label, color]) => ({ label, color }));
}

export interface SummaryPart {
  key: string;
  label: string;
  color: string;
  seconds: number;
  /** 0 to 1: of all time for a category, of the first surface's for a surface. */
  frac: number;
}

export interface DaySummary {
  activeSeconds: number;
  firstMs: number | null;
  lastMs: number | null;
  categories: SummaryPart[];
  topSurfaces: (SummaryPart & { category: string })[];
}

/** Where a day's active time went. */
export function summarizeDaySpans(spans: readonly BlockSpan[], topCount = 5): DaySummary {
  const active = spans.filter((span) => span.active_seconds > 0);
  const total = active.reduce((sum, span) => sum + span.active_seconds, 0);
  const surfaces = secondsBy(active, spanSurfaceKey);
  const categories = secondsBy(active, (span) => categorizeSurface(spanSurfaceKey(span)) ?? 'other');
  const topSeconds = surfaces[0]?.[1] ?? 0;
  return {
    activeSeconds: total,
    firstMs:
      active.length > 0 ? active.reduce((ms, span) => Math.min(ms, span.first_opened_at), Infinity) : null,
    lastMs: active.length > 0 ? active.reduce((ms, span) => Math.max(ms, span.last_active_at), 0) : null,
    categories: categories.map(([key, seconds]) => ({
      key,
      label: CATEGORY_LABELS[key],
      color: CATEGORY_COLORS[key],
      seconds,
      frac: seconds / total,
    })),
    topSurfaces: surfaces.slice(0, topCount).map(([key, seconds]) => ({
      key,
      label: surfaceLabel(key),
      color: surfaceColor(key),
      category: categoryLabelOf(key),
      seconds,
      frac: seconds / topSeconds,
    })),
  };
}

function secondsBy<K extends string>(
  spans: readonly BlockSpan[],
  keyOf: (span: BlockSpan) => K,
): [K, number][] {
  const seconds = new Map<K, number>();
  for (const span of spans) {
    const key = keyOf(span);
    seconds.set(key, (seconds.get(key) ?? 0) + span.active_seconds);
  }
  return [...seconds].sort(([, a], [, b]) => b - a);
}
