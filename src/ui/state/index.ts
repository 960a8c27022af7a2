/** What the main window knows of the background process, in slices under one `AppProvider`, with a hook for each. */
export * from './AppProvider.tsx';
export { mergeTeamRoles, type TeamEntry } from './useTeamOwner.ts';
