import type { AiClassificationLevel, BlocksStatus, Break } from '@workmosaic/shared';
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
  /** Counts the changes of the timeline. A page that has heard of all of them needn't read it again. */
  revision?: number;
  /** Given with a part of the timeline: the instant from which on it holds all rows. */
  since?: string;
  /** Whether there are rows from before that part. */
  hasOlder?: boolean;
  /** The timeline hasn't changed since the revision that the page named, so no rows are given. */
  isUnchanged?: boolean;
}

/** What was blocked and unblocked in the last 90 days, and how many blocks there were ever. */
export type BlockHistory = Pick<StatsSnapshot, 'blockEvents' | 'unblockDays' | 'lifetimeCount' | 'userId'>;

/** Asks for a part of the timeline: what is on the screen needn't wait for the rest. */
export interface TimelinePart {
  /** For the newest part: all rows that began since then. */
  since?: string;
  /** For an older part: some rows that began before. */
  before?: string;
  /** The one that the page has: no rows are given if nothing has changed since. */
  revision?: number;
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

/** The classifier's judgement of one application. */
export interface Verdict {
  label: 'focus' | 'distract' | 'depends';
  /** From 0 to 1. */
  confidence: number;
  reason: string;
  appName: string;
  /** Epoch milliseconds. */
  timestamp: number;
  /** Whose window was in front. */
  processId?: number | null;
  /** Absent where an earlier verdict is repeated, and while nobody is signed in. */
  classification_type?: 'static_block' | 'text' | 'text_fallback';
  /** Milliseconds. */
  processing_time?: number;
  from_cache?: true;
}

/** What the blocker's page reads of the verdict that opened it. */
export interface BlockerClassification {
  appName?: string;
  reason?: string;
  processId?: number | null;
}

export interface RunningApplication {
  name: string;
  pid: number;
  distractionCount: number;
  /** Set for the application that was asked about, whichever of its names was given. */
  isTriggering?: true;
}

export interface ClassifierStatus {
  ai_classification_level: AiClassificationLevel;
  experimental_ai_enabled: boolean;
  ai_cache_duration_minutes: number;
  cacheStatus: { textClassifications: number; permanentClassifications: number };
  totalAPICalls: number;
}

/** `focusTime` in milliseconds. */
interface FocusCounters {
  distractions: number;
  focusTime: number;
  focusScore: number;
}

interface FocusWeek extends Omit<FocusCounters, 'focusScore'> {
  averageFocusScore: number;
  daysTracked: number;
}

/** This device's own history of distractions and focus sessions, summed up. */
export interface FocusAnalytics {
  today: FocusCounters;
  thisWeek: FocusWeek;
  lastWeek: FocusWeek;
  /** The newest first. */
  recentDistractions: { appName: string; timestamp: number }[];
  topDistractionApps: { app: string; count: number }[];
  distractions: FocusAnalytics['topDistractionApps'];
  focusTrends: (FocusCounters & { date: string; period: 'hour' | 'day' })[];
  totalDistractions: number;
  totalFocusTime: number;
  averageFocusScore: number;
}

export interface FocusScoreDetails {
  distractions: number;
  totalClassifications: number;
  focusScore: number;
  formula: string;
}

/** Requests about blocks, breaks, the classifier and the numbers about them. */
export interface BlockingChannels {
  'analytics:get': (period: string) => FocusAnalytics | null;
  'analytics:getTodayFocusScoreDetails': () => FocusScoreDetails;
  'blocker:show': (classification: BlockerClassification) => void;
  'blocker:close': () => boolean;
  'blocker:getRunningApps': (triggeringAppName?: string) => RunningApplication[];
  'blocker:killApp': (pid: number | null, appName: string) => boolean;
  'blocker:forceKillApp': (pid: number | null, appName: string) => boolean;
  'blocker:takeBreak': (durationMinutes?: number) => boolean;
  'blocker:allowAppTemporarily': (appName: string) => { success: boolean; error?: string };
  'blocker:openSettings': () => boolean;
  'break:getStatus': () => BreakStatus;
  'break:end': () => boolean;
  'app:quitAndVoidStreak': () => void;
  'classifier:isExperimentalAIEnabled': () => boolean;
  'classifier:setExperimentalAIEnabled': (enabled: boolean) => boolean;
  'classifier:getStatus': () => ClassifierStatus;
  'classifier:getAICacheDuration': () => number;
  'classifier:setAICacheDuration': (minutes: number) => number;
  'classifier:setLevel': (level: AiClassificationLevel) => boolean;
  'blocks:getStatus': () => BlocksStatus;
  'blocks:useBlock': () => BlocksStatus & { success: boolean };
  'stats:getSnapshot': (part?: TimelinePart) => StatsSnapshot;
  /** Fails where it can't be read. */
  'stats:getBlockHistory': () => BlockHistory;
  /**
   * ISO instants, `to` excluded. An answer under a `cacheKey` (a month, YYYY-MM) is kept. `blocksOnly` leaves out the
   * rows of the timeline, which are by far the most.
   */
  'stats:fetchRange': (range: {
    from: string;
    to: string;
    cacheKey?: string;
    blocksOnly?: boolean;
  }) => StatsRange;
  /** The rows before an ISO instant, newest first. */
  'stats:fetchPage': (page: { table: string; before: string; limit?: number }) => StatsPage;
  'stats:getDayBlocks': (localDate: string) => DayBlocks;
}
