import { blockStyle } from '../surfaces/index.ts';
import {
  areSameRows,
  buildDayBlocks,
  groupByLocalDate,
  mergeTimelineBlocks,
  rowsSignature,
  type TaskRow,
  type TimelineBlock,
} from '../timeline/index.ts';

/** A block of the timeline as the time grid draws it. */
export interface CalendarEvent {
  title: string;
  start: Date;
  end: Date;
  resource: TimelineBlock;
  /** The block's colour. */
  style: string;
}

const eventsOfBlocks = new WeakMap<TimelineBlock, CalendarEvent>();

/** The same event for the same block, which the grid then doesn't draw again. */
export function toCalendarEvent(block: TimelineBlock): CalendarEvent {
  const event = eventsOfBlocks.get(block) ?? {
    title: block.title,
    start: new Date(block.start_ms),
    end: new Date(block.end_ms),
    resource: block,
    style: blockStyle(block),
  };
  eventsOfBlocks.set(block, event);
  return event;
}

/** Two neighbours that overlap by no more than this are drawn one after the other, not side by side. */
export const EVENT_OVERLAP_TRIM_MS = 120_000;

const byStart = (a: CalendarEvent, b: CalendarEvent) => a.start.getTime() - b.start.getTime();

/** The events by start; small overlaps end where the next event begins. */
export function trimEventOverlaps(events: readonly CalendarEvent[]): CalendarEvent[] {
  const sorted = events.toSorted(byStart);
  return sorted.map((event, index) => {
    const endMs = event.end.getTime();
    for (let later = index + 1; later < sorted.length; later++) {
      const nextStartMs = sorted[later].start.getTime();
      if (nextStartMs >= endMs) break;
      // An event that begins with the next one would vanish; the two share the column instead.
      if (endMs - nextStartMs <= EVENT_OVERLAP_TRIM_MS && nextStartMs > event.start.getTime()) {
        return { ...event, end: new Date(nextStartMs) };
      }
    }
    return event;
  });
}

/** The inputs of a day's merged rows. */
const DRAWN_FIELDS = [
  'id',
  'occurred_at',
  'duration_minutes',
  'inference_window',
  'title',
  'active_seconds',
  'source',
  'settled',
  'is_live',
  'surfaces',
] as const satisfies readonly (keyof TaskRow)[];

export const dayRowsSignature = (rows: readonly TaskRow[]): string => rowsSignature(rows, DRAWN_FIELDS);

/** When the day's last task grows, the other blocks are made from the same rows as before, and say the same. */
function keepSameBlocks(known: readonly TimelineBlock[], built: readonly TimelineBlock[]): TimelineBlock[] {
  const knownByKey = new Map(known.map((block) => [block.key, block]));
  return built.map((block) => {
    const before = knownByKey.get(block.key);
    return before && isSameBlock(before, block) ? before : block;
  });
}

/** All that a block says comes from its rows, and from the names that its stretches give them. */
const isSameBlock = (a: TimelineBlock, b: TimelineBlock) =>
  a.title === b.title &&
  a.total_minutes === b.total_minutes &&
  a.focus_ratio === b.focus_ratio &&
  a.is_mixed === b.is_mixed &&
  a.is_shared === b.is_shared &&
  a.edit?.index === b.edit?.index &&
  areSameRows(a.events, b.events);

const dayBuilders = new WeakMap<object, typeof buildDayBlocks>();

/**
 * Builds a day's named blocks anew only when its rows, runs or groups have changed. `reader` is the function that
 * reads runs and groups.
 */
export function dayBuilderOf(reader: object): typeof buildDayBlocks {
  const builder = dayBuilders.get(reader) ?? createDayBuilder();
  dayBuilders.set(reader, builder);
  return builder;
}

function createDayBuilder(): typeof buildDayBlocks {
  const days = new Map<
    string,
    { runs: unknown; groups: unknown; rows: readonly TaskRow[]; blocks: TimelineBlock[] }
  >();
  return (runs, rows, groups, dayKey = '') => {
    const known = days.get(dayKey);
    // The rows themselves, not their signature: a block's detail shows what is written into them later.
    if (known?.runs === runs && known.groups === groups && areSameRows(known.rows, rows)) return known.blocks;
    const blocks = keepSameBlocks(known?.blocks ?? [], buildDayBlocks(runs, rows, groups, dayKey));
    days.set(dayKey, { runs, groups, rows, blocks });
    return blocks;
  };
}

/** Keeps the events of each day, so that the live row builds only its own day anew. */
export function createDayEventCache() {
  const days = new Map<string, { sig: string; events: CalendarEvent[] }>();
  let builtFor: string | undefined;

  function rebuild(rows: readonly TaskRow[], timezone: string): CalendarEvent[] {
    if (timezone !== builtFor) days.clear();
    builtFor = timezone;
    const groups = groupByLocalDate(rows, timezone);
    for (const day of days.keys()) if (!groups.has(day)) days.delete(day);
    for (const [day, dayRows] of groups) {
      const sig = dayRowsSignature(dayRows);
      if (days.get(day)?.sig === sig) continue;
      days.set(day, { sig, events: trimEventOverlaps(mergeTimelineBlocks(dayRows).map(toCalendarEvent)) });
    }
    return [...days.values()].flatMap(({ events }) => events).sort(byStart);
  }
  return { rebuild };
}
