/**
 * What the person corrects in the timeline, above all names (`rename.ts`), and the named groups of each day's stretches:
 * what the backend proposes for them, and the rules that decide (`dayEdit.ts`). A group leaves its rows as they are; the
 * pages show them under its name.
 */

export { isNameSendable, sendableDayOf, sendableNameOf } from './dayEdit.ts';
export { EditRunner } from './editRunner.ts';
export { registerEditsHandlers } from './editsHandlers.ts';
