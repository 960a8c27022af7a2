/**
 * What got done: the entries that are written once a day is over, grouped and told for people. `toDoneRows` and
 * `flattenDayDone` make rows of the device's own and of a team member's entries; `groupDoneEntries` and
 * `weekDoneMarkdown` show them. A place of an entry opens with `openPlace`.
 */

export { DoneIcon } from './DoneIcon.tsx';
export * from './entries.ts';
export * from './kinds.ts';
export * from './places.ts';
export { TaskPlaceChip } from './placeViews.tsx';
export * from './useDayDoneEntries.ts';
export { WorkDonePopup } from './WorkDonePopup.tsx';
export * from './weekMarkdown.ts';
