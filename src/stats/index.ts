/**
 * The person's history on the device: timeline rows, visits, blocks and the work context, the cache that serves
 * them to the pages, and the pure rules for reading them (stretches, work threads, links of done entries).
 */

export { buildActivity, joinActivity, URL_CAP } from './blockActivity.ts';
export { BlockActivityRunner } from './blockActivityRunner.ts';
export { runBlockImport } from './blockImport.ts';
export { BlockStore } from './blockStore.ts';
export {
  calendarRuns,
  RUN_BAND_MIN_ACTIVE_SEC,
  RUNS_RANGE_MAX_DAYS,
  type Run,
  type RunBlock,
  toDayRun,
  toRunBlock,
} from './collapseToRuns.ts';
export { dayAsItStands, type RecordedNow, rowDays, windowAround } from './dayVisits.ts';
export {
  type DoneEntry,
  latestPlaceInDay,
  latestTimeOf,
  MOST_DAYS_TO_PUSH,
  NO_BLOCK_LABEL,
  toDoneDayEntry,
  toDoneEntry,
  underSendableTask,
} from './doneDay.ts';
export { commitUrlOf, type EvidenceItem, placeLinkOf } from './entryLinks.ts';
export { InfJsonlLogger, inferenceRecordsOf } from './infJsonlLogger.ts';
export { OpenVisit } from './openVisit.ts';
export { type Correction, KINDS, type ProfileEntry, render } from './profileEntries.ts';
export { resolveBlockActivity } from './resolveActivity.ts';
export { DayRunsMemo } from './runsCache.ts';
export { type Account, mayUseOwnRows, signedInUser } from './signedInUser.ts';
export { type Attribution, type Span, SpanStore } from './spanStore.ts';
export { StatsCache } from './statsCache.ts';
export { registerStatsHandlers } from './statsHandlers.ts';
export { registerTaskContextHandlers } from './taskContextHandlers.ts';
export { type NewTaskEventRow, toShownRow } from './taskEventRows.ts';
export { TASK_EVENTS_FILE, TASK_OF_DONE } from './taskEventSchema.ts';
export { TaskEventStore, type TimelineSync, type TimelineSyncResult } from './taskEventStore.ts';
export { registerTimelineHandlers } from './timelineHandlers.ts';
export { projectBlocksLeft, sessionBlockStore } from './unblockAllowance.ts';
export { MAX_CONTEXT_CHARS, UserContextStore, type WorkProfile } from './userContextStore.ts';
export type { Unblock } from './waitingBlocks.ts';
export {
  artifactKey,
  buildThreads,
  foldBySource,
  placeOf,
  primaryItem,
  stripInvisible,
  type ThreadRow,
  type ThreadsResult,
  topByDay,
  type WorkThread,
} from './workThreads.ts';
