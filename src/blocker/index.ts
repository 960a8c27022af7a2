/**
 * What follows from a verdict: the block's record, the ending of an application, the notice or the blocker's window,
 * and the requests of that window, of breaks and of the daily allowance. Beside them, how long each application had
 * the focus. The verdicts come from `classifier`; the windows themselves belong to `main`.
 */
export { AnalyticsManager } from './analyticsManager.ts';
export { type AppKiller, createAppKiller } from './appKiller.ts';
export { registerBlockerHandlers } from './blockerHandlers.ts';
export { registerBlocksHandlers, registerBreakHandlers } from './blocksHandlers.ts';
export { createEnforcement } from './enforcement.ts';
export { registerAnalyticsHandlers, registerSessionHandlers } from './focusTimeHandlers.ts';
export { SessionManager } from './sessionManager.ts';
