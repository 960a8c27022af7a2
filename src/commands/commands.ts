import type { Settings } from '@workmosaic/shared';
import type { WorkNow } from '../bridge/channels/timeline.ts';
import type { NewTaskEventRow } from '../stats/index.ts';

export interface SettingsUpdate {
  type: 'SETTINGS_UPDATE';
  updates: Partial<Settings>;
}

export interface BlockFired {
  type: 'BLOCK_FIRED';
  /** What fired the block; without it the command is ignored. */
  source: string;
  /** Made by a sender that retries, so that one block is stored once. */
  id?: string | null;
  url?: string | null;
  app_name?: string | null;
  page_title?: string | null;
  reason?: string | null;
  confidence?: number | null;
  active_task_title?: string | null;
  device_id?: string | null;
}

export interface TaskTimelineSync {
  type: 'TASK_TIMELINE_SYNC';
  userId?: string | null;
  /** Rows that are final from now on. */
  freeze: NewTaskEventRow[];
  /** The whole new tail behind them. */
  tail: NewTaskEventRow[];
  /** Null when the settlement watermark stays where it is. */
  watermarkMs?: number | null;
  /** False when nothing changed that a page shows. */
  pushTail?: boolean;
  /** What has no row yet, for the pages. */
  workNow?: WorkNow;
}

export interface TaskInferred {
  type: 'TASK_INFERRED';
  events: NewTaskEventRow[];
}

/** A write that more than one place has to follow. */
export type Command =
  | SettingsUpdate
  | BlockFired
  | { type: 'USE_UNBLOCK' }
  | { type: 'DAY_ROLLOVER' }
  | TaskTimelineSync
  | TaskInferred;

/** Where a command came from. Only `originSocketId` changes what happens: that extension gets no echo. */
export interface DispatchContext {
  originSocketId?: string | null;
  originIsRenderer?: boolean;
  originIsSafari?: boolean;
  originClientId?: string | null;
}

export type CommandResult =
  { ok: true; freezeInserted: string[]; watermarkAdvanced: boolean } | { ok: false; reason: string };
