/**
 * The named groups of each day's stretches: what the backend proposes for them, the rules that decide (`dayEdit.ts`),
 * and the person's own names. The timeline's rows stay as they are; the pages show them under their group's name.
 */

export { nameToTell, toldOf } from './dayEdit.ts';
export { EditRunner } from './editRunner.ts';
export { registerEditsHandlers } from './editsHandlers.ts';
