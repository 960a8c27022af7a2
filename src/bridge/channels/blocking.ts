import type { Break } from '@workmosaic/shared';
import type { BlockRow, TaskEventRow, UnblockDay } from '../storeRows.ts';

/** The hot window of a person's history, as the statistics cache holds it. */
export interface StatsSnapshot {
  blockEvents: BlockRow[];
  taskEvents: TaskEventRow[];
  unblockDays: UnblockDay[];
  lifetimeCount: number;
  /** False while the cache could not read its stores; ask again later. */
  isPrimed: boolean;
  userId: string | null;
}

/** Rows of a stretch of time that the hot window may not hold. */
export interface StatsRange {
  blockEvents: BlockRow[];
  taskEvents: TaskEventRow[];
  unblockDays: UnblockDay[];
  error: string | null;
}

export interface StatsPage {
  rows: (BlockRow | TaskEventRow)[];
  error: string | null;
}

export interface DayBlocks {
  rows: BlockRow[];
  unblockDay: UnblockDay | null;
  error: string | null;
}

export interface BreakStatus {
  isOnBreak: boolean;
  current_break?: Break | null;
  /** Milliseconds. */
  remainingTime?: number;
}

/** Requests about blocks, breaks, the classifier and the numbers about them. */
export interface BlockingChannels {
  'analytics:get': (period: string) => unknown;
  'analytics:getTodayFocusScoreDetails': () => unknown;
  'blocker:show': (classification: unknown) => unknown;
  'blocker:close': () => unknown;
  'blocker:getRunningApps': (triggeringAppName?: string) => unknown;
  'blocker:killApp': (pid: number, appName: string) => unknown;
  'blocker:forceKillApp': (pid: number, appName: string) => unknown;
  'blocker:takeBreak': (durationMinutes: number) => unknown;
  'blocker:allowAppTemporarily': (appName: string) => unknown;
  'blocker:openSettings': () => unknown;
  'break:getStatus': () => BreakStatus;
  'break:end': () => boolean;
  'app:quitAndVoidStreak': () => unknown;
  'classifier:isExperimentalAIEnabled': () => unknown;
  'classifier:setExperimentalAIEnabled': (enabled: boolean) => unknown;
  'classifier:getStatus': () => unknown;
  'classifier:getAICacheDuration': () => unknown;
  'classifier:setAICacheDuration': (minutes: number) => unknown;
  'classifier:setLevel': (level: string) => unknown;
  'blocks:getStatus': () => unknown;
  'blocks:useBlock': () => unknown;
  'stats:getSnapshot': () => StatsSnapshot;
  /** ISO instants, `to` excluded. An answer under a `cacheKey` (a month, YYYY-MM) is kept. */
  'stats:fetchRange': (range: { from: string; to: string; cacheKey?: string }) => StatsRange;
  /** The rows before an ISO instant, newest first. */
  'stats:fetchPage': (page: { table: string; before: string; limit?: number }) => StatsPage;
  'stats:getDayBlocks': (localDate: string) => DayBlocks;
}
