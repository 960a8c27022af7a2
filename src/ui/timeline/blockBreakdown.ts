import { holdsVisit, isPoolTitle, ONE_MINUTE_MS, rowExtent } from '@workmosaic/shared';
import {
  type BlockSpan,
  categoryLabelOf,
  spanSurfaceKey,
  surfaceColor,
  surfaceLabel,
  taskColor,
} from '../surfaces/index.ts';
import { mergeStretches, rowStretch, type Stretch } from './stretches.ts';
import { type ActivityItem, collectSurfaces, type TaskRow } from './taskRow.ts';
import type { TimelineBlock } from './timelineBlocks.ts';

/** Something that got done in a task session. */
export interface DoneItem {
  session_id: string;
  kind: string;
  title: string;
  atMs: number;
}

export interface NarrativeLine {
  text: string;
  /** When it was so; context lines have no time. */
  stretch: Stretch | null;
}

export interface SubtaskApp {
  key: string;
  label: string;
  color: string;
  categoryLabel: string;
  activeSeconds: number;
  extentMs: number;
  mediaSeconds: number;
}

export interface BlockSubtask {
  title: string;
  color: string;
  minutes: number;
  share: number;
  stretches: Stretch[];
  narrative: NarrativeLine[];
  /** Oldest first. */
  done: DoneItem[];
  /** Longest first. */
  activity: ActivityItem[];
  /** Most active first. */
  apps: SubtaskApp[];
  spanCount: number;
  mediaSeconds: number;
}

export interface BlockBreakdown {
  /** A row of the person's own, time without a task, or tasks. */
  kind: 'user' | 'pool' | 'tasks';
  subtasks: BlockSubtask[];
  taskSwitches: number;
  /** Index of the subtask that each span belongs to. */
  taskIndexBySpanId: Map<string, number>;
}

/** A block's tasks with their time, places, words and results. */
export function breakDownBlock(
  block: TimelineBlock,
  spans: readonly BlockSpan[],
  doneItems: readonly DoneItem[] = [],
): BlockBreakdown {
  // A person may call a stretch "Mostly reading": its task is still one.
  const titles = [block, ...block.multitasks].map(({ title }) => title);
  const isPool = block.multitasks.length <= 1 && titles.every(isPoolTitle);
  if (block.is_user || isPool) {
    const kind = block.is_user ? 'user' : 'pool';
    return { kind, subtasks: [], taskSwitches: 0, taskIndexBySpanId: new Map() };
  }

  const rowsByTask = block.multitasks.map(({ title }) => block.events.filter((row) => row.title === title));
  const taskBySession = new Map(
    rowsByTask.flatMap((rows, index) =>
      rows.flatMap((row) => (row.session_id ? [[row.session_id, index] as const] : [])),
    ),
  );
  const spansByTask = rowsByTask.map((): BlockSpan[] => []);
  const taskIndexBySpanId = new Map<string, number>();
  const extents = rowsByTask.flatMap((rows, index) => rows.map((row) => ({ ...rowExtent(row), index })));
  // The row around a visit is asked first: a row that pools several tasks has none of their sessions.
  const taskAround = (span: BlockSpan) => extents.find((extent) => holdsVisit(extent, span))?.index;
  for (const span of spans) {
    const index = span.session_id ? (taskAround(span) ?? taskBySession.get(span.session_id)) : undefined;
    if (index === undefined) continue;
    taskIndexBySpanId.set(span.span_id, index);
    spansByTask[index].push(span);
  }

  const subtasks = block.multitasks.map((task, index): BlockSubtask => {
    const rows = rowsByTask[index];
    const apps = spansByApp(spansByTask[index]);
    const surfaces = collectSurfaces(rows);
    return {
      ...task,
      color: taskColor(task.title, surfaces.length > 0 ? surfaces : apps.map(({ key }) => key)),
      stretches: mergeStretches(rows.flatMap((row) => rowStretch(row, block) ?? [])),
      narrative: narrativeOf(rows, block),
      done: doneIn(rows, block, doneItems),
      activity: mergeActivity(rows),
      apps,
      spanCount: spansByTask[index].length,
      mediaSeconds: apps.reduce((total, app) => total + app.mediaSeconds, 0),
    };
  });
  return { kind: 'tasks', subtasks, taskSwitches: countSwitches(subtasks), taskIndexBySpanId };
}

/** The rows' descriptions with their times, then the evidence, which has none. */
function narrativeOf(rows: readonly TaskRow[], block: TimelineBlock): NarrativeLine[] {
  const ordered = rows
    .map((row) => ({ row, atMs: Date.parse(row.occurred_at) || 0 }))
    .sort((a, b) => a.atMs - b.atMs)
    .map(({ row }) => row);
  const timed: { text: string; stretch: Stretch }[] = [];
  const context: NarrativeLine[] = [];
  const seen = new Set<string>();

  for (const row of ordered) {
    const text = row.description?.trim();
    if (!text) continue;
    const stretch = rowStretch(row, block);
    const last = timed.at(-1);
    if (stretch && last?.text === text) {
      last.stretch.endMs = Math.max(last.stretch.endMs, stretch.endMs);
    } else if (!seen.has(text)) {
      seen.add(text);
      if (stretch) timed.push({ text, stretch });
      else context.push({ text, stretch: null });
    }
  }
  for (const row of ordered) {
    const text = row.evidence?.trim();
    if (row.description?.trim() || !text || seen.has(text)) continue;
    seen.add(text);
    context.push({ text, stretch: null });
  }
  return [...timed, ...context];
}

function doneIn(rows: readonly TaskRow[], block: TimelineBlock, doneItems: readonly DoneItem[]): DoneItem[] {
  const sessions = new Set(rows.map((row) => row.session_id).filter(Boolean));
  // An entry names only its minute, and a meeting's is the one in which its block begins.
  const fromMs = block.start_ms - (block.start_ms % ONE_MINUTE_MS);
  return doneItems
    .filter(({ session_id, atMs }) => sessions.has(session_id) && atMs >= fromMs && atMs <= block.end_ms)
    .sort((a, b) => a.atMs - b.atMs);
}

function mergeActivity(rows: readonly TaskRow[]): ActivityItem[] {
  const items = new Map<string, ActivityItem>();
  for (const item of rows.flatMap((row) => row.activity ?? [])) {
    const key = `${item.url || `app:${item.app}`} ${item.title}`;
    const known = items.get(key);
    if (known) known.seconds += item.seconds;
    else items.set(key, { ...item });
  }
  return [...items.values()].sort((a, b) => b.seconds - a.seconds);
}

/** How long a span was open, from its first moment to its last. */
export const spanExtentMs = (span: Pick<BlockSpan, 'first_opened_at' | 'last_active_at'>): number =>
  Math.max(0, span.last_active_at - span.first_opened_at);

function spansByApp(spans: readonly BlockSpan[]): SubtaskApp[] {
  const apps = new Map<string, SubtaskApp>();
  for (const span of spans) {
    const key = spanSurfaceKey(span);
    let app = apps.get(key);
    if (app === undefined) {
      app = {
        key,
        label: surfaceLabel(key),
        color: surfaceColor(key),
        categoryLabel: categoryLabelOf(key),
        activeSeconds: 0,
        extentMs: 0,
        mediaSeconds: 0,
      };
      apps.set(key, app);
    }
    app.activeSeconds += span.active_seconds;
    app.extentMs += spanExtentMs(span);
    app.mediaSeconds += span.media_active_seconds ?? 0;
  }
  return [...apps.values()].sort((a, b) => b.activeSeconds - a.activeSeconds);
}

/** How often the work went from one task to another. */
function countSwitches(subtasks: readonly BlockSubtask[]): number {
  const starts = subtasks
    .flatMap(({ stretches }, task) => stretches.map(({ startMs }) => ({ startMs, task })))
    .sort((a, b) => a.startMs - b.startMs);
  return starts.filter(({ task }, index) => index > 0 && task !== starts[index - 1].task).length;
}
