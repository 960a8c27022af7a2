import { ONE_DAY_MS, ONE_MINUTE_MS } from '@workmosaic/shared';
import { format, getDay, parse } from 'date-fns';
import { enUS } from 'date-fns/locale/en-US';
import { type DayLayoutFunction, dateFnsLocalizer } from 'react-big-calendar';
import overlap from 'react-big-calendar/lib/utils/layout-algorithms/overlap';
import {
  addLocalDays,
  formatLocalTime,
  formatMonthDay,
  formatTimeRange,
  joinDate,
  MONTH_NAMES,
  WEEKDAY_NAMES,
  weekOf,
} from '../time/index.ts';
import type { CalendarEvent } from './dayEvents.ts';
import { type Box, makeRoomForLines } from './roomForLines.ts';

export const CALENDAR_LOCALIZER = dateFnsLocalizer({
  format,
  parse,
  startOfWeek: (date: Date) => weekOf(date)[0],
  getDay,
  locales: { 'en-US': enUS },
});

type Compare = (a: Date, b: Date, unit?: string) => boolean;
const { inRange, lt, gt } = CALENDAR_LOCALIZER as unknown as Record<'inRange' | 'lt' | 'gt', Compare>;

const { diff } = CALENDAR_LOCALIZER as unknown as { diff: (a: Date, b: Date, unit?: string) => number };

/** The grid asks for the same few days with every event, and each time with the same object. */
const knownDays = new WeakMap<Date, { startMs: number; endMs: number }>();

function dayOf(date: Date): { startMs: number; endMs: number } {
  const known = knownDays.get(date);
  if (known) return known;
  const day = { startMs: addLocalDays(date, 0).getTime(), endMs: addLocalDays(date, 1).getTime() };
  knownDays.set(date, day);
  return day;
}

const minuteOf = (date: Date) => Math.floor(date.getTime() / 60_000);

/** Whether an event touches the days from `first` to `last`; one that ends at midnight is over by then. */
const touches = (event: Bounds, first: Date, last: Date) =>
  event.end.getTime() > dayOf(first).startMs && event.start.getTime() < dayOf(last).endMs;

// The grid calls these for every event and day at each drawing. The package's own versions cost more than all the
// rest.
Object.assign(CALENDAR_LOCALIZER, {
  // Tasks always have a time of day.
  startAndEndAreDateOnly: () => false,
  inEventRange: ({ event, range }: { event: Bounds; range: Bounds }) =>
    touches(event, range.start, range.end),
  inRange: (day: Date, start: Date, end: Date, unit?: string) =>
    unit === 'day'
      ? touches({ start, end }, day, day)
      : (inRange as (...args: unknown[]) => boolean)(day, start, end, unit),
  lt: ((a, b, unit) => {
    if (unit === 'minutes') return minuteOf(a) < minuteOf(b);
    return unit === 'day' ? a.getTime() < dayOf(b).startMs : lt(a, b, unit);
  }) satisfies Compare,
  gt: ((a, b, unit) => {
    if (unit === 'minutes') return minuteOf(a) > minuteOf(b);
    return unit === 'day' ? a.getTime() >= dayOf(b).endMs : gt(a, b, unit);
  }) satisfies Compare,
  diff: (a: Date, b: Date, unit?: string) =>
    unit === 'minutes' ? Math.abs(minuteOf(a) - minuteOf(b)) : diff(a, b, unit),
  merge: (day: Date, time: Date) =>
    new Date(
      day.getFullYear(),
      day.getMonth(),
      day.getDate(),
      time.getHours(),
      time.getMinutes(),
      time.getSeconds(),
      time.getMilliseconds(),
    ),
});

interface Bounds {
  start: Date;
  end: Date;
}

export type TimelineView = 'day' | 'week' | 'tasks';

export const CALENDAR_VIEW_TABS: readonly { value: TimelineView; label: string }[] = [
  { value: 'day', label: 'Day' },
  { value: 'week', label: 'Week' },
  { value: 'tasks', label: 'Tasks' },
];

export const formatFullDate = (date: Date) =>
  `${WEEKDAY_NAMES[date.getDay()]}, ${joinDate(MONTH_NAMES[date.getMonth()], date.getDate())}`;

/** "Wednesday, March 11", or "Mar 8 – Mar 14" */
export function shownDates(view: TimelineView, date: Date): string {
  if (view === 'day') return formatFullDate(date);
  const week = weekOf(date);
  return `${formatMonthDay(week[0])} – ${formatMonthDay(week[6])}`;
}

export const CALENDAR_FORMATS = {
  dayFormat: 'EEE d',
  timeGutterFormat: (hour: Date) => formatLocalTime(hour),
  eventTimeRangeFormat: ({ start, end }: Bounds) => formatTimeRange(start, end),
};
/** The width of the hours' names. Measuring it would draw every block a second time. */
export const GUTTER_PX = 68;
/** The height of an hour on the grid. */
export const HOUR_PX = 56;
export const FIRST_HOUR = new Date(2000, 0, 1, 0, 0, 0);
export const LAST_HOUR = new Date(2000, 0, 1, 23, 59, 59);

// The package exports its layouts only from inside, as CommonJS, which bundlers and Node hand over differently.
const layOut = 'default' in overlap ? overlap.default : overlap;

/** In percent of the day's column. */
interface Placed {
  event: CalendarEvent;
  style: Box;
}

const DAY_PX = 24 * HOUR_PX;
/** One line of text, with the gap below it. */
const LINE_PERCENT = (100 * 16) / DAY_PX;
/** A single line still reads with the room above and below its letters cut off. */
export const LEAST_LINE_PX = 12;

export const heightInPixels = ({ height }: Pick<Box, 'height'>): number => (height * DAY_PX) / 100;

/** Where the present moment lies in the event's column; the day's end for one that isn't over. */
function limitOf({ event, style }: Placed, nowMs: number): number {
  const sinceEndMs = nowMs - event.end.getTime();
  if (sinceEndMs < -ONE_MINUTE_MS) return 100;
  return Math.min(100, style.top + style.height + (100 * Math.max(0, sinceEndMs)) / ONE_DAY_MS);
}

/** Side by side from the first minute in which two events overlap, and none in front of another's text. */
export const dayEventLayout: DayLayoutFunction<CalendarEvent> = (args) => {
  const placed = layOut({ ...args, minimumStartDifference: 1 }) as unknown as Placed[];
  const boxes = placed.map(({ style }) => style).sort((a, b) => a.top - b.top);
  boxes.forEach((box, index) => {
    for (let next = index + 1; next < boxes.length; next++) {
      const later = boxes[next];
      if (later.top >= box.top + box.height) break;
      const [left, right] = box.xOffset < later.xOffset ? [box, later] : [later, box];
      if (left.xOffset < right.xOffset) left.width = Math.min(left.width, right.xOffset - left.xOffset);
    }
  });
  // In whole minutes: between them the boxes stay as they are, and aren't drawn again.
  const nowMs = Math.floor(Date.now() / ONE_MINUTE_MS) * ONE_MINUTE_MS;
  const limits = new Map(placed.map((each) => [each.style, limitOf(each, nowMs)]));
  makeRoomForLines(boxes, {
    line: LINE_PERCENT,
    leastLine: (100 * LEAST_LINE_PX) / DAY_PX,
    shift: 2 * LINE_PERCENT,
    limitOf: (box) => limits.get(box)!,
  });
  return placed as unknown as ReturnType<DayLayoutFunction<CalendarEvent>>;
};
