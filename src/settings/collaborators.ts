import type { Settings } from '@workmosaic/shared';
import type { BlockRow, TaskEventRow, UnblockDay } from '../bridge/storeRows.ts';
import type { WriteResult } from '../stats/storeResults.ts';
import type { NewTaskEventRow } from '../stats/taskEventRows.ts';
import type { TimelineSync as StoreSync, TimelineSyncResult } from '../stats/taskEventStore.ts';

/** What the settings need of the services around them. Each may be absent until start-up has built it. */
export interface SettingsCollaborators {
  authManager: SessionSource | null;
  mainWindow: PushTarget | null;
  localServer: ExtensionServer | null;
  statsCache: StatsCacheWriter | null;
  taskEventStore: TimelineStore | null;
  blockStore: UnblockLedgerStore | null;
  /** Makes the inference engine forget the account it worked for. */
  resetTaskAssembler: (() => void) | null;
}

export interface SessionSource {
  ensureValidToken(): Promise<boolean>;
  getSession(): { user?: { id: string } | null } | null;
  isSessionDead?(): boolean;
}

export interface PushTarget {
  isDestroyed(): boolean;
  push(channel: string, payload?: unknown): void;
}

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

export interface TimelineStore {
  insert(row: NewTaskEventRow): WriteResult;
  /** Deletes only rows that the person added and answers them. */
  deleteUserRows(request: { userId: string; ids: string[] }): WriteResult<{ rows: TaskEventRow[] }>;
  syncTimeline(request: StoreSync): TimelineSyncResult;
}

export interface UnblockLedgerStore {
  /** Points the store at one person's file; false when it cannot be opened. */
  ensureUser(userId: string): boolean;
  isOpen(): boolean;
  /** `changed` is 0 when a row of this id was already there. */
  insertBlock(row: BlockRow): WriteResult<{ changed: number }>;
  noteUnblock(unblock: { localDate: string; dailyQuota: number }): WriteResult<{ unblocksUsed: number }>;
  getUnblockDay(localDate: string): UnblockDay | null;
}
