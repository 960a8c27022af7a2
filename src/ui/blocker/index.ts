/**
 * The full-screen window that covers a distraction: its page, its choices and its pictures. That window loads
 * nothing of the main one, so this folder stands low and uses no screen.
 */
export * from './blockerWindow.ts';
export { readOpening } from './opening.ts';
