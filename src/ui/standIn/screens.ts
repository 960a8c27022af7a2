import type { StandInState } from './standIn.ts';

/** A screen of the program, how to come to it, and the states that it is looked at in. */
export interface Screen {
  name: string;
  /** The route, from the "#" on. */
  route?: string;
  /** The blocker's own window. */
  blocker?: boolean;
  /** Pressed one after the other, by their accessible names. */
  press?: readonly string[];
  localStorage?: Readonly<Record<string, string>>;
  states?: readonly StandInState[];
}

const ALL_STATES: readonly StandInState[] = ['empty', 'ordinary', 'full', 'broken'];
const FILLED: readonly StandInState[] = ['ordinary', 'full'];

export const SCREENS: readonly Screen[] = [
  { name: 'home', route: '#/', states: ALL_STATES },
  { name: 'timeline-day', route: '#/calendar', localStorage: { timeline_view: 'day' }, states: ALL_STATES },
  { name: 'timeline-week', route: '#/calendar', states: ALL_STATES },
  {
    name: 'timeline-tasks',
    route: '#/calendar',
    localStorage: { timeline_view: 'tasks' },
    states: ['empty', 'ordinary', 'broken'],
  },
  { name: 'jump-to-day', route: '#/calendar', press: ['Jump to a day'] },
  { name: 'block-detail', route: '#/', press: ['.rbc-event'], states: FILLED },
  { name: 'task-pane', route: '#/', press: ['.rbc-event', '[data-task-row]'] },
  { name: 'blocked-today', route: '#/', press: ['View all'] },
  { name: 'blocks', route: '#/blocks', states: ['empty'] },
  { name: 'team', route: '#/team', states: ['empty'] },
  { name: 'help', route: '#/', press: ['Report a bug'] },
  { name: 'settings', route: '#/', press: ['Settings'] },
  { name: 'sign-in', route: '#/', states: ['signed-out'] },
  { name: 'first-steps', states: ['new'] },
  { name: 'data-usage', press: ['Begin setup (2 min)'], states: ['new'] },
  { name: 'blocker', blocker: true, states: ['empty'] },
];
