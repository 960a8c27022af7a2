/**
 * What the Team tab and the Team page share: sentences for error codes, the running of a request, avatars and other
 * marks, how a member stands, the definition of a client report, and the sums over members' days.
 */

export * from './controls.tsx';
export * from './invites.ts';
export * from './lastSevenDays.ts';
export * from './marks.tsx';
export * from './memberDays.ts';
export * from './messages.ts';
export * from './people.ts';
export * from './reports.ts';
export * from './sections.ts';
export * from './useKeptRequest.ts';
export * from './useTeamAction.ts';
