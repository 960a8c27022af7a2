/**
 * What the set-up hints remember: for as long as the page lives in `session.ts`, for longer through
 * `useSetupNudgePatch`.
 */
export * from './session.ts';
export * from './useSetupNudgePatch.ts';
