import { format, getDay, parse, startOfWeek } from 'date-fns';
import { enUS } from 'date-fns/locale/en-US';
import { type DayLayoutFunction, dateFnsLocalizer } from 'react-big-calendar';
import overlap from 'react-big-calendar/lib/utils/layout-algorithms/overlap';
import { addLocalDays, hostDateKey } from '../time/index.ts';
import type { CalendarEvent } from './dayEvents.ts';

/** US English, with weeks from Sunday. */
export const CALENDAR_LOCALIZER = dateFnsLocalizer({
  format,
  parse,
  startOfWeek: (date: Date) => startOfWeek(date, { locale: enUS }),
  getDay,
  locales: { 'en-US': enUS },
});

export type TimelineView = 'day' | 'week' | 'tasks';

export const CALENDAR_VIEW_TABS: readonly { value: TimelineView; label: string }[] = [
  { value: 'day', label: 'Day' },
  { value: 'week', label: 'Week' },
  { value: 'tasks', label: 'Tasks' },
];

export const CALENDAR_FORMATS = { dayFormat: 'EEE d' };
export const FIRST_HOUR = new Date(2000, 0, 1, 0, 0, 0);
export const LAST_HOUR = new Date(2000, 0, 1, 23, 59, 59);

const nineOClock = (milliseconds: number) => new Date(2000, 0, 1, 9, 0, 0, milliseconds);

/** The grid scrolls when it is given another time: a time of its own for each view brings it back to 09:00. */
export const VIEW_SCROLL_TIMES: Readonly<Record<TimelineView, Date>> = {
  day: nineOClock(0),
  tasks: nineOClock(1),
  week: nineOClock(2),
};

// The package exports its layouts only from inside, as CommonJS, which bundlers and Node hand over differently.
const layOut = 'default' in overlap ? overlap.default : overlap;

/** Side by side from the first minute in which two events overlap. */
export const dayEventLayout: DayLayoutFunction<CalendarEvent> = (args) =>
  layOut({ ...args, minimumStartDifference: 1 }) as ReturnType<DayLayoutFunction<CalendarEvent>>;

export const TASKS_VIEW_DAYS = 7;

/** The days, Sunday first, of the week that holds the date. */
export function tasksWeekKeys(date: Date): string[] {
  return Array.from({ length: TASKS_VIEW_DAYS }, (_, index) =>
    hostDateKey(addLocalDays(date, index - date.getDay())),
  );
}
