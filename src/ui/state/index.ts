/** The background process's state in the main window, in slices under one `AppProvider`, with a hook for each. */
export * from './AppProvider.tsx';
export { mergeTeamRoles, type TeamEntry } from './useTeamOwner.ts';
