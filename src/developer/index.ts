/**
 * Requests by which a developer exercises what would otherwise take days to come about, and the export of the
 * typed-line ledgers. A packaged build has only that export, and the answer that the rest isn't there.
 */

export { registerDeltasHandlers } from './deltasHandlers.ts';
export { registerDebugHandlers, registerDevHandlers } from './devHandlers.ts';
