/**
 * The person's history on the device: timeline rows, visits, blocks and the work context, the cache that serves
 * them to the pages, and the pure rules for reading them (stretches, work threads, links of done entries).
 */

export { BlockActivityRunner } from './blockActivityRunner.ts';
export { runBlockImport } from './blockImport.ts';
export { BlockStore } from './blockStore.ts';
export { InfJsonlLogger, inferenceRecordsOf } from './infJsonlLogger.ts';
export { OpenVisit } from './openVisit.ts';
export { mayUseOwnRows } from './signedInUser.ts';
export { type Attribution, type Span, SpanStore } from './spanStore.ts';
export { registerSpansHandlers } from './spansHandlers.ts';
export { StatsCache } from './statsCache.ts';
export { registerStatsHandlers } from './statsHandlers.ts';
export { registerTaskContextHandlers } from './taskContextHandlers.ts';
export { type NewTaskEventRow, rowEndMs } from './taskEventRows.ts';
export {
  TaskEventStore,
  type TimelineSync,
  type TimelineSyncResult,
  WATERMARK_AHEAD_LIMIT_MS,
} from './taskEventStore.ts';
export { projectBlocksLeft, sessionBlockStore } from './unblockAllowance.ts';
export { UserContextStore } from './userContextStore.ts';
