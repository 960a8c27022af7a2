/**
 * The grid of a day or a week, for the person's own rows or a team member's: `TaskCalendar` with its toolbar and
 * the week of finished work, and the reading of named stretches.
 */
export type { TimelineView } from './calendarSetup.ts';
export type { TasksSource } from './contexts.ts';
export { TaskCalendar } from './TaskCalendar.tsx';
export { keepFirstStretches, useStretchFetcher, useTimezone } from './useOwnTimeline.ts';
