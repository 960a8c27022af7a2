import type { Settings } from '@workmosaic/shared';
import type { BlockRow, TaskEventRow, UnblockDay } from '../bridge/storeRows.ts';
import type { AppWindow } from '../platform/platform.ts';
import type {
  NewTaskEventRow,
  TimelineSync as StoreSync,
  TimelineSyncResult,
  Unblock,
} from '../stats/index.ts';
import type { WriteResult } from '../storage/index.ts';
import type { Slots } from '../utils/slots.ts';

/** The services around the settings. */
export type SurroundingServices = Slots<{
  authManager: SessionSource;
  deviceId: { getDeviceId(): string | null };
  localServer: ExtensionServer;
  statsCache: StatsCacheWriter;
  taskEventStore: TimelineStore;
  blockStore: UnblockLedgerStore;
  /** The engine forgets the account that it worked for. */
  taskInference: { reset(): void };
}>;

export type PushTarget = Pick<AppWindow, 'push'>;

interface SessionSource {
  ensureValidToken(): Promise<boolean>;
  getSession(): { user?: { id: string } | null } | null;
  isSessionDead?(): boolean;
}

export interface ExtensionServer {
  /** False also where no port was free. */
  readonly isRunning: boolean;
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

export interface TimelineStore {
  insert(row: NewTaskEventRow): WriteResult;
  syncTimeline(request: StoreSync): TimelineSyncResult;
}

export interface UnblockLedgerStore {
  /** Points the store at one person's file; false when it cannot be opened. */
  ensureUser(userId: string): boolean;
  /** The person whose file the store was last pointed at, whether or not that file is open. */
  getUserId(): string | null;
  isOpen(): boolean;
  /** `changed` is 0 when a row of this id was already there. */
  insertBlock(row: BlockRow): WriteResult<{ changed: number }>;
  noteUnblock(unblock: Unblock): WriteResult<{ unblocksUsed: number | null }>;
  getUnblockDay(localDate: string): UnblockDay | null;
  /** Null when the ledger can't be read. */
  countUnblocks(localDate: string): number | null;
}

/** A write of the timeline's end, for the session's person unless it names somebody. */
export type TimelineSync = Omit<StoreSync, 'userId'> & { userId?: string | null };
