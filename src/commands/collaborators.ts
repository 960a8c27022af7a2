import type { Settings } from '@workmosaic/shared';
import type { BlockRow, TaskEventRow, UnblockDay } from '../bridge/storeRows.ts';
import type { AppWindow } from '../platform/platform.ts';
import type { TimelineSync as StoreSync } from '../stats/index.ts';

export type PushTarget = Pick<AppWindow, 'push'>;

export interface ExtensionServer {
  readonly connectedClients: { readonly size: number };
  /** Pushes `settings-changed` to the main window and follows a change of the running break. */
  _notifyWindowsOfSettings(changes: Partial<Settings>): void;
  /** Tells every extension but one; without changes, the whole settings. */
  broadcastSettingsChange(exceptSocketId?: string | null, changes?: Partial<Settings> | null): void;
}

export interface StatsCacheWriter {
  clear(): void;
  appendTaskEvent(row: TaskEventRow): void;
  replaceTaskTail(userId: string | null, rows: TaskEventRow[]): void;
  removeTaskEvent(row: TaskEventRow): void;
  appendBlockEvent(row: BlockRow): void;
  incrementLifetime(): void;
  upsertUnblockDay(row: UnblockDay): void;
}

/** A write of the timeline's end, for the session's person unless it names somebody. */
export type TimelineSync = Omit<StoreSync, 'userId'> & { userId?: string | null };
